/** The icon sheet's tab for a picture from the computer. */
import { h } from "../../../../design/elements.ts";
import { segmented } from "../../../../design/segmented.ts";
import { here } from "../../../../shared/platform-words.ts";
import { type ProjectIcon, validIcon } from "../../model/projects/project-icons.ts";
import { type Background, fileProblem, type PictureMode, toIcon } from "./icon-picture.ts";
import { checkbox, errorLine, noteLine, smallButton } from "./sheet-parts.ts";

const BACKGROUND_TEXTS: Record<Background, string> = {
  removed: "Background removed and edges trimmed.",
  clear: "This picture already has a clear background. Edges trimmed.",
  busy: "Background kept: its edges are not one plain colour, as in most photos.",
  kept: "Background kept.",
};

/** `onChange` is called whenever a picture has been made into an icon, which `icon` then returns. */
export function createImageTab(saved: ProjectIcon | null, onChange: () => void) {
  let icon = saved?.kind === "image" ? saved : undefined;
  let picture: HTMLImageElement | undefined;
  let mode: PictureMode | "" = "";

  const preview = h("img", { id: "agentIconDropPreview", alt: "", src: icon?.value, hidden: !icon });
  const title = h("b", {}, icon ? "Drop another image" : "Drop an image here");
  const fileName = h("span", {}, icon ? "Current icon" : here("or choose one from your Mac"));
  const chooser = h("input", {
    id: "agentIconFile",
    type: "file",
    accept: "image/png,image/jpeg,image/svg+xml,image/webp,image/gif",
    hidden: true,
    change() {
      void useFile(chooser.files?.[0]);
      // Or the same file could not be chosen twice.
      chooser.value = "";
    },
  });
  const choose = smallButton("Choose image...", () => chooser.click(), "agentIconChoose");
  const error = errorLine("agentIconError");
  const removeBg = checkbox("agentIconBg", "Remove plain background", cleanUp);
  const size = segmented<PictureMode>(
    h("div", { id: "agentIconFit", class: "t-seg--sm", "aria-label": "Size" }),
    {
      options: [
        { value: "fit", label: "Fit" },
        { value: "fill", label: "Fill" },
      ],
      value: "fit",
      onChange(chosen) {
        mode = chosen;
        cleanUp();
      },
    },
  );
  const status = noteLine("", { id: "agentIconStatus", role: "status" });
  const tidy = h(
    "div",
    { id: "agentIconTidy", hidden: true },
    removeBg.element,
    h("span", {}, "Size"),
    size.el,
  );
  const element = h(
    "div",
    { id: "agentIconImage", class: "agent-sheet-form" },
    h("div", { id: "agentIconDrop" }, preview, h("div", {}, title, fileName), choose, chooser),
    error,
    tidy,
    status,
    noteLine(here("PNG, JPG, SVG, WebP or GIF, up to 5 MB. The picture stays on this Mac.")),
  );

  async function useFile(file: File | undefined): Promise<void> {
    if (!file) return;
    error.textContent = fileProblem(file);
    if (error.textContent) return;
    const decoded = h("img", { src: URL.createObjectURL(file) });
    try {
      await decoded.decode();
    } catch {
      error.textContent = `${file.name} could not be opened as a picture.`;
      return;
    } finally {
      URL.revokeObjectURL(decoded.src);
    }
    picture = decoded;
    mode = "";
    removeBg.set(true);
    title.textContent = "Drop another image";
    fileName.textContent = file.name;
    cleanUp();
  }

  function cleanUp(): void {
    if (!picture) return;
    try {
      show(toIcon(picture, { removeBg: removeBg.isOn(), mode }));
    } catch {
      error.textContent = "Could not read this picture. Try another one.";
    }
  }

  function show(made: ReturnType<typeof toIcon>): void {
    icon = validIcon({ kind: "image", value: made.dataUrl }) ?? undefined;
    error.textContent = icon ? "" : "This picture is too detailed to save as an icon. Try a simpler one.";
    preview.src = made.dataUrl;
    preview.hidden = tidy.hidden = false;
    size.set(made.mode, true);
    removeBg.element.disabled = made.state === "clear";
    status.textContent = BACKGROUND_TEXTS[made.state];
    onChange();
  }

  return { element, control: choose, useFile, icon: () => icon };
}
