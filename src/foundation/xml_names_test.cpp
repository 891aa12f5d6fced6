/*
 * Checks the namespace table and the map of prefixes directly, without a reader. The first test
 * fixes the numbering and shows that objects stay in place while the table grows. The second opens
 * two scopes over scope 0, remaps prefixes in the inner one and then closes all, so its checks
 * depend on the order of the calls.
 */
#include "foundation/xml_names.h"

#include "foundation/test_xml.h"

TEST_CASE("Known namespaces have their numbers, new ones follow") {
    xmlNamespaceTbl table;
    CHECK(table.count() == xmlNsKnownCount);
    CHECK(table.findA("http://schemas.microsoft.com/xps/2005/06")->id() == xmlNsXps);
    CHECK(table.findA(XML_PRIVATE_HOST "/xps/2006/1")->id() == xmlNsPrivateXps);
    CHECK(table.byId(xmlNsSignature)->uri() == u"http://www.w3.org/2000/09/xmldsig#");
    CHECK(table.find(u"urn:x") == nullptr);
    CHECK(table.byId(16) == nullptr);

    const xmlNamespace* const added = table.add(u"urn:x");
    CHECK(added->id() == 16);
    CHECK(table.add(u"urn:x") == added);
    // The table ends with 1017 namespaces, so the 32 buckets double five times, to 1024.
    for (int i = 0; i < 1000; ++i)
        table.add(cmnString("urn:" + std::to_string(i)));
    CHECK(table.find(u"urn:x") == added);
    // 16 known ones and "urn:x" come first, so "urn:0" has number 17 and "urn:999" 1016.
    CHECK(table.find(u"urn:999")->id() == 1016);

    CHECK(cmnString(xmlPrefixFor(xmlNsXps).text) == u"xps");
    CHECK(cmnString(xmlPrefixFor(20).text) == u"ns0004");
}

TEST_CASE("Inner scopes hide prefixes until they end") {
    xmlNamespaceTbl table;
    xmlNamespaceHash map(table);
    cmnErrorLog log;
    log.activate();
    xmlName_t name;

    CHECK(map.resolve(u"xml:lang", &name, false));
    CHECK(name.is(xmlNsXml, u"lang"));
    // The default namespace does not stand in for an unmapped prefix, even when it is allowed.
    CHECK_FALSE(map.resolve(u"p:a", &name, true));
    CHECK(log.count() == 1);

    map.scopePush();
    const xmlNamespace* const outer = map.addMap(u"p", u"urn:outer");
    const xmlNamespace* const standard = map.addMap(u"", u"urn:default");
    map.scopePush();
    const xmlNamespace* const inner = map.addMap(u"p", u"urn:inner");
    map.addMap(u"q", *inner);
    // Now the newest mapping to inner, but findPrefix passes over it for want of a prefix and
    // answers "q".
    map.addMap(u"", *inner);

    CHECK(map.resolve(u"p:b:c", &name, true));
    CHECK(name == xmlName_t{u"b:c", inner});
    CHECK(map.resolve(u"a", &name, true));
    CHECK(name.ns == inner);
    CHECK(map.resolve(u"a", &name, false));
    CHECK(name.ns == nullptr);
    CHECK(map.findPrefix(inner) == u"q");
    CHECK(map.findPrefix(standard).empty());
    std::u16string_view prefix;
    CHECK(map.findLive(inner, &prefix));
    CHECK_FALSE(map.findLive(outer, &prefix));  // its only prefix is hidden

    std::vector<const xmlNamespace*> scope;
    map.collectInScope(&scope);
    // The outer scope comes first, and in it the later mapping, standard, before outer. Being
    // hidden does not keep outer out.
    CHECK(scope == std::vector<const xmlNamespace*>{standard, outer, inner});

    CHECK(map.scopePop());
    CHECK(map.find(u"p") == outer);
    CHECK(map.find(u"") == standard);
    CHECK(map.find(u"q") == nullptr);
    CHECK(map.scopePop());
    // This one closes scope 0, so the next call finds none.
    CHECK(map.scopePop());
    CHECK_FALSE(map.scopePop());
}
