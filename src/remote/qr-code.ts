/** A picture for a phone's camera, as a data address. */
export async function qrCode(address: string, margin: number): Promise<string> {
  const { default: maker } = await import("qrcode");
  return maker.toDataURL(address, { errorCorrectionLevel: "M", margin, width: 320 });
}
