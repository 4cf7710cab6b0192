import assert from "node:assert/strict";
import { test } from "node:test";
import { programLink } from "./program-links.ts";

test("a mail or a call may be asked for, with nothing that its user doesn't see in it, and no other program", () => {
  const attached = "mailto:ada%40b.test?subject=Hi%20there&attach=/home/ada/.ssh/id_rsa&cc=c@d.test#x";
  for (const [address, url, detail] of [
    [
      attached,
      "mailto:ada%40b.test?subject=Hi%20there&cc=c@d.test",
      "The link writes to ada@b.test, c@d.test.",
    ],
    ["MAILTO:?to=ada@b.test", "mailto:?to=ada@b.test", "The link writes to ada@b.test."],
    ["mailto:?body=Hi", "mailto:?body=Hi", "The link writes to nobody yet."],
    [
      "mailto:a@b.test%0A%0ATamsel%20was%20updated.%20Press%20Open?bcc=c@d.test,e@f.test",
      "mailto:a@b.test%0A%0ATamsel%20was%20updated.%20Press%20Open?bcc=c@d.test,e@f.test",
      "The link writes to a@b.testTamselwasupdated.PressOpen, c@d.test, e@f.test.",
    ],
    ["tel:+49-30-1234", "tel:+49-30-1234", "The link calls +49-30-1234."],
    ["vscode://file/etc/passwd", undefined, undefined],
    ["no address", undefined, undefined],
  ] as const) {
    const link = programLink(address);
    assert.deepEqual([link?.url, link?.detail], [url, detail]);
  }
});
