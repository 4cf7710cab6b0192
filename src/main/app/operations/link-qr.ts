import type { Answer } from "../../../common/contract/answers.ts";

/** A link as a picture that a phone's camera opens. An agent may have written it, so only web pages pass. */
export async function linkQrCode(written: unknown): Promise<Answer<{ url: string; qr: string }>> {
  const address = URL.parse(String(written ?? "").trim());
  if (!address) return { ok: false, error: "That link is not a valid address" };
  if (!["http:", "https:"].includes(address.protocol))
    return { ok: false, error: "Only web links can be shown as a QR code" };
  const { default: maker } = await import("qrcode");
  try {
    const qr = await maker.toDataURL(address.href, { errorCorrectionLevel: "M", margin: 2, width: 320 });
    return { ok: true, url: address.href, qr };
  } catch {
    return { ok: false, error: "This link is too long for a QR code. Copy it instead." };
  }
}
