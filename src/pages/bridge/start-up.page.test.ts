import { assert, test } from "../../../test/pages/harness.ts";
import { fakeTransport } from "./bridge.fixture.ts";
import { outputModes, reportActivity, reportErrors } from "./start-up.ts";

test("the output modes come from the first argument that names them, or stay empty", () => {
  const build = { id: "build", label: "Build", description: "Changes code", icon: "<svg/>" };
  const modes = { modes: [build], defaultMode: "build", legacyModes: { plan: "planner" } };
  const none = { modes: [], defaultMode: "", legacyModes: {} };
  const argument = (value: unknown) => `--zp-agent-modes=${encodeURIComponent(JSON.stringify(value))}`;

  const cases: [name: string, startArguments: string[], expected: object][] = [
    ["as they were sent", ["--zp-theme=dark", argument(modes)], modes],
    ["twice", [argument(modes), argument({})], modes],
    ["no argument", ["--zp-theme=dark"], none],
    ["broken encoding", ["--zp-agent-modes=%E0%"], none],
    ["no JSON", ["--zp-agent-modes=build"], none],
    ["null", [argument(null)], none],
    ["fields of another kind", [argument({ modes: { build }, defaultMode: 0, legacyModes: "plan" })], none],
  ];
  for (const [name, startArguments, expected] of cases) {
    assert.deepEqual(outputModes(startArguments), expected, name);
  }
});

test("uncaught errors and rejections are reported", () => {
  const page = new EventTarget();
  const { transport, sent } = fakeTransport();
  reportErrors(transport, page as Window);
  const error = new TypeError("no such chat");
  const place = { filename: "chat.js", lineno: 7, colno: 3 };
  const rejected = (reason: unknown) =>
    new PromiseRejectionEvent("unhandledrejection", { promise: new Promise(() => {}), reason });

  page.dispatchEvent(
    new ErrorEvent("error", { error, message: "Uncaught TypeError: no such chat", ...place }),
  );
  page.dispatchEvent(new ErrorEvent("error", { message: "Script error." }));
  page.dispatchEvent(rejected(error));
  page.dispatchEvent(rejected("stopped"));
  page.dispatchEvent(rejected(undefined));

  const { name, stack } = error;
  const nameless = { name: undefined, stack: undefined };
  const at = { filename: "chat.js", line: 7, column: 3 };
  const nowhere = { filename: "", line: 0, column: 0 };
  assert.deepEqual(sent, [
    ["pageReports.error", { kind: "error", name, message: "Uncaught TypeError: no such chat", stack, ...at }],
    ["pageReports.error", { kind: "error", message: "Script error.", ...nameless, ...nowhere }],
    ["pageReports.error", { kind: "unhandledrejection", name, message: "no such chat", stack }],
    ["pageReports.error", { kind: "unhandledrejection", message: "stopped", ...nameless }],
    ["pageReports.error", { kind: "unhandledrejection", message: "undefined", ...nameless }],
  ]);
});

test("activity is told at most once a second, whatever its kind", () => {
  const page = new EventTarget();
  const { transport, sent } = fakeTransport();
  let time = 0;
  reportActivity(transport, () => time, page as Document);

  const told = [
    ["pointerdown", 0],
    ["keydown", 400],
    ["wheel", 999],
    ["wheel", 1100],
    ["pointermove", 5000],
  ].map(([input, at]) => {
    time = at as number;
    page.dispatchEvent(new Event(input as string));
    return sent.length;
  });

  assert.deepEqual(told, [1, 1, 1, 2, 2]);
  assert.deepEqual(sent[0], ["pageActivity.ping"]);
});
