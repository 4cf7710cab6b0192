/** Texts and pictures that pages put on the clipboard, and the fonts that go into a copied diagram. */

import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { zpAgent } from "../../../common/contract/agents.ts";
import { zpDash } from "../../../common/contract/app.ts";
import type { Clipboard } from "../../../platform/desktop.ts";
import { type PageRegistry, refusalOf } from "../../base/page-registry.ts";

export interface ClipboardParts {
  clipboard: Clipboard;
  /** The folder of the design system's font files. */
  fontFolder: string;
}

const diagramFonts = [
  { family: "Ubuntu", file: "Ubuntu-Regular.woff2", weight: "400" },
  { family: "Ubuntu", file: "Ubuntu-Medium.woff2", weight: "500 600" },
  { family: "Ubuntu", file: "Ubuntu-Bold.woff2", weight: "700" },
  { family: "Ubuntu Mono", file: "UbuntuMono-Regular.woff2", weight: "400" },
  { family: "Ubuntu Mono", file: "UbuntuMono-Bold.woff2", weight: "700" },
];

export function registerClipboardOperations(
  registry: PageRegistry,
  { clipboard, fontFolder }: ClipboardParts,
): void {
  registry.handle(zpDash.members.copyText, async (_sender, text) => {
    try {
      await clipboard.writeText(String(text ?? ""));
      return { ok: true };
    } catch {
      return { ok: false };
    }
  });

  registry.handle(zpAgent.members.copyImage, async (_sender, png) => {
    try {
      const copied = await clipboard.writeImage(png);
      return copied ? { ok: true } : { ok: false, error: "the image was empty" };
    } catch (error) {
      return refusalOf(error);
    }
  });

  // A picture made from an SVG can't reach the page's own fonts, so the diagram carries them along.
  registry.handle(zpAgent.members.diagramFonts, async () => {
    const fonts = await Promise.all(
      diagramFonts.map(async ({ family, file, weight }) => {
        const data = await readFile(join(fontFolder, file), "base64").catch(() => null);
        return data === null ? [] : [{ family, weight, data }];
      }),
    );
    return fonts.flat();
  });
}
