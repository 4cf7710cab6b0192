/**
 * Expands a short string notation into the plain objects that the diagram tests parse. Steps and
 * arrows are cut apart and joined by generated ids, columns of tables are cut at their spaces, and
 * the samples gather the results beside a few objects written out in full. Nothing is checked
 * here: an arrow that matches no step gives an edge without an end, not an error.
 */
const KINDS: Record<string, string> = { "?": "question", "^": "start", "+": "good", "!": "bad" };

/** A step is "title|sub", whose last character may give its kind. An arrow is "from>to:label", by the titles' beginnings. */
export function flow(title: string, steps: string[], arrows: string[], direction = "down") {
  const nodes = steps.map((step, index) => {
    const [name = "", sub] = step.split("|");
    // A question mark stays in the title, while the other three marks are cut off: "Valid?|checks
    // the token" gives the title "Valid?" and the kind "question", "Ship+" gives "Ship" and
    // "good". Without a known mark the kind is undefined.
    return { id: `s${index}`, title: name.replace(/[\^+!]$/, ""), sub, kind: KINDS[name.at(-1)!] };
  });
  // The first match in the order of the steps wins, so a beginning must be long enough to tell
  // them apart: in "Login", "Re" would find "Request" and not "Refused".
  const idOf = (start = "") => nodes.find((node) => node.title.startsWith(start))?.id;
  const edges = arrows.map((arrow) => {
    // "Val>Sig:yes" falls into "Val", "Sig" and "yes". A label can't hold ">" or ":", because what
    // follows would become a fourth part and be dropped.
    const [from, to, label] = arrow.split(/[>:]/);
    return { from: idOf(from), to: idOf(to), label };
  });
  return { title, direction, nodes, edges };
}

function table(id: string, ...fields: string[]) {
  // A field is cut at each space, so two keys need a comma between them: "order_id uuid PK,FK"
  // gives the key "PK,FK".
  return {
    id,
    fields: fields.map((field) => field.split(" ")).map(([name, type, key]) => ({ name, type, key })),
  };
}

const SHOP = [
  table("users", "id uuid PK", "email text UK", "invited_by uuid FK"),
  table("orders", "id uuid PK", "user_id uuid FK", "placed_at timestamptz"),
  table("order_lines", "order_id uuid PK,FK", "product_id uuid PK,FK", "count int"),
  table("products", "id uuid PK", "name text"),
];
const SHOP_LINKS = [
  { from: "users", to: "orders", label: "places" },
  { from: "users", to: "users", label: "invites", dashed: true },
  { from: "orders", to: "order_lines", label: "holds" },
  { from: "products", to: "order_lines", label: "appears in" },
];

export const SAMPLE_DIAGRAMS: object[] = [
  flow(
    "Login",
    ["Request^", "Valid?|checks the token", "Signed in+", "Refused!"],
    ["Req>Val", "Val>Sig:yes", "Val>Ref:no"],
  ),
  flow(
    "Release",
    ["Commit^", "Build", "Green?", "Ship+"],
    ["Com>Bui", "Bui>Gre", "Gre>Shi:yes", "Gre>Com:fix it"],
    "right",
  ),
  flow(
    "Retries",
    ["Send^", "Wait", "Done+"],
    ["Send>Wait", "Wait>Wait:poll", "Wait>Send:timed out", "Done>Send:next one", "Wait>Done"],
  ),
  flow(
    "Many failures",
    ["Paid?", "In stock?", "Ship+", "Cancel!"],
    ["Paid>In:yes", "Paid>Can:card refused", "In>Ship:yes", "In>Can:sold out"],
  ),
  flow(
    "Twice the same way",
    ["Client", "Server"],
    ["Cli>Ser:request", "Cli>Ser:heartbeat", "Ser>Cli:answer"],
    "right",
  ),
  flow(
    "Long words",
    [
      "AbstractSingletonProxyFactoryBeanPostProcessor|src/main/java/org/example/config/ProxyFactoryBean.java",
      "Is the cached entry still younger than its time to live?",
      "Read it again from the origin and keep it for the next caller|Takes some 300 ms",
    ],
    ["Abs>Is", "Is>Read:no"],
  ),
  flow(
    "Fan",
    ["Router^", "Web", "Mail", "Jobs", "Log+"],
    [
      "Rou>Web:a request from the public internet",
      "Rou>Mail:an inbound message",
      "Rou>Jobs:timer",
      "Web>Log:access",
      "Mail>Log:sent",
      "Jobs>Log",
    ],
  ),
  { type: "er", title: "Shop", tables: SHOP, links: SHOP_LINKS },
  { type: "er", title: "Shop, downwards", direction: "down", tables: SHOP, links: SHOP_LINKS },
  {
    type: "er",
    title: "Tags",
    tables: [table("posts", "id int PK"), table("tags"), table("covers", "post_id int FK")],
    links: [
      { from: "posts", to: "tags", ends: "many-to-many" },
      { from: "posts", to: "covers", ends: "one-to-one", label: "has" },
    ],
  },
];
