import assert from "node:assert/strict";
import test from "node:test";
import { linkQrCode } from "./link-qr.ts";

test("only a web link that fits becomes a QR code", async () => {
  const made = await linkQrCode(" HTTPS://Example.COM ");
  assert.ok(made.ok);
  assert.equal(made.url, "https://example.com/");
  const png = Buffer.from(made.qr.replace("data:image/png;base64,", ""), "base64");
  assert.equal(png.readUInt32BE(16), 320);

  const refusals = {
    "example.com": "That link is not a valid address",
    "file:///etc/hosts": "Only web links can be shown as a QR code",
    [`https://example.com/${"a".repeat(4000)}`]: "This link is too long for a QR code. Copy it instead.",
  };
  for (const [link, error] of Object.entries(refusals))
    assert.deepEqual(await linkQrCode(link), { ok: false, error });
});
