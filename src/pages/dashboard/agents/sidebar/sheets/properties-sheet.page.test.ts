import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { project } from "../../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  setTheme,
} from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { dialog } from "../../../../design/dialog.ts";
import { spaceIcon, validIcon } from "../../model/projects/project-icons.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import {
  chat,
  dialogButton,
  inDialog,
  pickFrom,
  press,
  projectButton,
  row,
  withStoreRefusing,
} from "../sidebar.fixture.ts";
import { imageColor, toIcon } from "./icon-picture.ts";
import { openProjectProperties } from "./properties-sheet.ts";

const FIGURES = {
  chats: 1,
  answers: 1,
  input: 2_500_000,
  output: 12_400,
  cacheRead: 2_000_000,
  total: 2_512_400,
};
const facts = () =>
  [...inDialog().querySelectorAll(".agent-props-value")].map(({ textContent }) => textContent);
const isShowing = (title: string) => dialog.isOpen() && inDialog("h2").textContent === title;

async function openShop(): Promise<void> {
  const path = "/Users/you/Documents/work/clients/acme/website";
  const projects = [
    project("shop", { path, workspaces: [row("api"), row("web"), row("docs", { isWorktree: false })] }),
  ];
  await openAgentsView({ projects, chats: [chat("Cart", 1), chat("Routes", 2, { worktreeId: "api" })] });
  bridge.answer("projectProperties", () => ({
    ok: true,
    properties: { ...FIGURES, models: [], oldReviews: 0, lastActiveAt: 0, unread: 1 },
  }));
  await pickFrom(projectButton("space-shop"), "Properties...");
  await until(() => document.activeElement?.ariaLabel === "Close project properties");
}

async function openIconSheet(): Promise<void> {
  await press("Change...");
  await until(() => isShowing("Project icon") && inDialog().contains(document.activeElement));
}

/** 200 by 100: a red frame round a white middle, on the given ground. */
function drawing(ground: (pen: CanvasRenderingContext2D) => void): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
  const pen = canvas.getContext("2d")!;
  ground(pen);
  fill(pen, "red", 20, 20, 40, 40);
  fill(pen, "white", 30, 30, 20, 20);
  return canvas;
}

function fill(pen: CanvasRenderingContext2D, colour: string, ...box: [number, number, number, number]): void {
  pen.fillStyle = colour;
  pen.fillRect(...box);
}

const onWhite = (pen: CanvasRenderingContext2D) => fill(pen, "white", 0, 0, 200, 100);

async function decoded(src: string): Promise<HTMLImageElement> {
  const image = Object.assign(new Image(), { src });
  await image.decode();
  return image;
}

function drop(file: File): void {
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(file);
  inDialog().dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
}

test("the sheet tells a project's facts and a row's own, and a description outlives a quick Escape", async () => {
  await openShop();
  await until(() => inDialog(".agent-props-figures"));
  assert.deepEqual(facts(), ["First letter", "Not recorded", "~/.../acme/website", "1 folder, 2 worktrees"]);
  assert.match(
    inDialog(".agent-props-usage").textContent,
    /Chats22 chatsInput2\.5M500k newOutput12k1 answer2M of the input was read from cache\. 1 chat could not be read and is not counted\.$/,
  );
  await picture("properties");
  await assertAccessible("properties");
  await person.click(inDialog("textarea"));
  await person.type(" The shop ");
  await person.press("Escape");
  await until(() => !dialog.isOpen());
  assert.equal(
    localStorage.getItem("tamsel_agent_space_details"),
    '{"space-shop":{"description":"The shop"}}',
  );

  const space = findSpace("space-shop")!;
  openProjectProperties(space, space.workspaces![0]!);
  assert.deepEqual([facts().at(-1), inDialog("textarea").textContent], ["api", ""]);
  assert.deepEqual(bridge.calls("projectProperties").at(-1), [{ repoPath: space.path, chatIds: ["Routes"] }]);
  dialog.close(true);
});

test("an icon is stored only by Save, shows in the sidebar, and the first letter stores nothing", async () => {
  await openShop();
  await openIconSheet();
  await person.type("I ❤️ U");
  assert.equal(dialogButton("Save").disabled, true);
  await press("🚀");
  await picture("icon-emoji");
  await assertAccessible("icon-emoji");
  await withStoreRefusing("tamsel_agent_space_icons", () => press("Save"));
  assert.equal(
    inDialog("#agentIconSaveError").textContent,
    "Could not save the icon. Try a smaller picture.",
  );
  await press("Save");
  await until(() => isShowing("shop") && facts()[0] === "Emoji");

  await openIconSheet();
  await press("Reset to letter");
  await press("Cancel");
  assert.equal(
    projectButton("space-shop").querySelector<HTMLElement>(".agent-space-tile")?.dataset.initial,
    "🚀",
  );
  await openIconSheet();
  await press("Letter");
  await press("Save");
  await until(() => isShowing("shop"));
  assert.equal(localStorage.getItem("tamsel_agent_space_icons"), null);
  dialog.close(true);
});

test("a dropped picture is cleaned up and kept, and one that can't be used says why", async () => {
  await openShop();
  await openIconSheet();
  for (const [file, why] of [
    [new File([""], "me.HEIC", { type: "image/png" }), "me.HEIC is a HEIC photo"],
    [new File([new Uint8Array(6e6)], "big.png", { type: "image/png" }), "big.png is larger than 5 MB."],
    [new File(["words"], "fake.png", { type: "image/png" }), "fake.png could not be opened as a picture."],
  ] as const) {
    drop(file);
    await until(() => inDialog("#agentIconError").textContent.startsWith(why), why);
  }

  const blob = await new Promise<Blob | null>((resolve) => drawing(onWhite).toBlob(resolve));
  drop(new File([blob!], "logo.png", { type: "image/png" }));
  await until(() => inDialog("#agentIconStatus").textContent === "Background removed and edges trimmed.");
  setTheme("light");
  await picture("icon-image");
  setTheme("tamsel");
  await assertAccessible("icon-image");
  await press("Save");
  await until(() => isShowing("shop"));
  dialog.close(true);
  await reloadAgentsView();
  assert.equal(projectButton("space-shop").querySelector("img")?.src, spaceIcon("space-shop")?.value);
});

test("a plain background goes and what a logo encloses stays, while a photo fills the square", async () => {
  const striped = (pen: CanvasRenderingContext2D) => {
    for (let x = 0; x < 200; x += 10) fill(pen, `hsl(${x * 2} 100% 50%)`, x, 0, 10, 100);
  };
  const cutOut = ["0,0,0,0", "255,0,0,255", "255,255,255,255"];
  for (const [ground, removeBg, expected] of [
    [onWhite, true, ["removed", "fit", ...cutOut]],
    [() => {}, true, ["clear", "fit", ...cutOut]],
    [onWhite, false, ["kept", "fill", "255,255,255,255"]],
    [striped, true, ["busy", "fill"]],
  ] as const) {
    const { dataUrl, state, mode } = toIcon(await decoded(drawing(ground).toDataURL()), { removeBg });
    const pen = new OffscreenCanvas(128, 128).getContext("2d")!;
    pen.drawImage(await decoded(dataUrl), 0, 0);
    const diagonal = [5, 20, 64].map((at) => pen.getImageData(at, at, 1, 1).data.join());
    assert.deepEqual([state, mode, ...diagonal].slice(0, expected.length), expected);
  }
});

test("a picture's main colour is that of its mark, however much white, black or nothing is around it", async () => {
  const colorOf = (...bands: string[]) => {
    const pen = Object.assign(document.createElement("canvas"), { width: 32, height: 32 }).getContext("2d")!;
    for (const [at, colour] of bands.entries()) fill(pen, colour, 0, at * 8, 32, 8);
    return imageColor(pen.canvas);
  };
  assert.equal(colorOf("white", "white", "black", "#2040a0"), "rgb(32, 64, 160)");
  assert.equal(colorOf("#2040a0", "#2242a2", "red"), "rgb(33, 65, 161)");
  assert.equal(colorOf("#888", "#888", "white", "rgb(255 0 0 / 0.4)"), "rgb(136, 136, 136)");
  assert.equal(colorOf(), "");
  const broken = Object.assign(new Image(), { src: "data:image/png,none" });
  await broken.decode().catch(() => {});
  assert.equal(imageColor(broken), "");
});

test("only a real emoji, two letters or a small PNG count as an icon", () => {
  for (const [kind, value, expected] of [
    ["emoji", "🚀".repeat(8), "🚀".repeat(8)],
    ["emoji", "🚀".repeat(9), undefined],
    ["emoji", " 🇩🇪 ", "🇩🇪"],
    ["emoji", "1️⃣", undefined],
    ["letter", "é-b12", "ÉB"],
    ["letter", "?!", undefined],
    ["image", "https://example.test/a.png", undefined],
    ["image", `data:image/png;base64,${"A".repeat(204_800)}`, undefined],
  ])
    assert.equal(validIcon({ kind, value })?.value, expected);
});

test("whether agents use a folder's settings is told and changed there", async () => {
  const brought = { folder: "/x", files: [".claude/settings.json"], areUsed: false };
  await openShop();
  bridge.answer("settingsBrought", () => ({ ok: true, ...brought }));
  bridge.answer("useSettings", ({ areUsed }) => {
    brought.areUsed = areUsed;
    return { ok: true };
  });
  openProjectProperties(findSpace("space-shop")!, null);
  await until(() => facts().at(-1) === "Left out");
  await picture("settings-for-agents");
  await person.click(
    [...inDialog().querySelectorAll("button")].findLast((button) => button.textContent === "Change...")!,
  );
  await press("Use them");
  await until(() => facts().at(-1) === "Used");
});
