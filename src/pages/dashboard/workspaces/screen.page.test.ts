import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { project } from "../../../../test/pages/agents/records.ts";
import { openAgentsView, toastText } from "../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { state } from "../agents/model/state.ts";
import {
  dialogButton,
  find,
  inDialog,
  pick,
  pickFrom,
  press,
  projectButton,
  restingLines,
} from "../agents/sidebar/sidebar.fixture.ts";
import { createScreen } from "./screen.ts";

const listed = () =>
  [...document.querySelectorAll("#workspaceNav .t-row")].map(({ textContent }) => textContent);

async function typeName(name: string): Promise<void> {
  await until(() => document.activeElement?.id === "workspaceNameField");
  // Until the next frame, typed keys are held back (`typed-meanwhile.ts`).
  await frame();
  await person.type(name);
}

async function pickMore(label: string): Promise<void> {
  await until(() => !find(".t-scrim"));
  await person.click(find('#workspacePageBody [data-tip="More"]'));
  await pick(label);
}

test("the switcher makes a workspace, and a project moves there with what is nested in it", async () => {
  await openAgentsView({
    projects: [project("shop"), project("web", { parentId: "space-shop" }), project("blog")],
  });
  const switchTo = async (label: string) => {
    await person.click(find("#agentWorkspaceBtn"));
    await pick(label);
  };
  await switchTo("New workspace");
  await typeName("  ");
  assert.equal(dialogButton("Create workspace").disabled, true);
  await person.type("Acme");
  await person.press("Enter");
  await until(() => !find(".t-scrim"));
  assert.deepEqual([find("#agentWorkspaceName").textContent, await restingLines()], ["Acme", []]);

  await switchTo("My workspace");
  await pickFrom(projectButton("space-shop"), "Move to workspace...");
  await pick("Acme");
  assert.deepEqual([toastText(), await restingLines()], ["shop moved to Acme.", ["blog", "Default"]]);
  await switchTo("Acme");
  assert.deepEqual([await restingLines(), state.activeSpaceId], [["shop"], "space-shop"]);
});

test("the screen renames and deletes workspaces, keeps their projects, and never deletes the last", async () => {
  await openAgentsView({ projects: [..."abcd"].map((name) => project(name)) });
  state.workspaces.create("Acme");
  const place = document.body.appendChild(
    h("main", { style: "position: fixed; inset: 0; z-index: 1; background: var(--c-content)" }),
  );
  find("main").hidden = true;
  createScreen(place, { appFeatures: null, railFoot: place, setBadge() {}, showView: async () => {} }).show?.(
    { tab: undefined, entered: true },
  );

  await person.click(find("#workspaceNav .t-row"));
  assert.deepEqual([listed(), state.workspaces.current().name], [["My workspace5", "Acme0"], "My workspace"]);
  await pickMore("Rename…");
  await typeName("acme");
  await press("Rename");
  assert.match(inDialog().textContent, /You already have a workspace called “acme”\./);
  await assertAccessible("a refused name");
  await person.click(inDialog("input"));
  await person.type("2");
  await press("Rename");
  await until(() => !find(".t-scrim"));
  await picture("workspaces");
  await assertAccessible("workspaces");

  await pickMore("Delete workspace…");
  assert.match(
    inDialog().textContent,
    /^Delete “acme2”\?Its 5 projects \(a, b, c, and more\) move to Acme\. No folders/,
  );
  await press("Delete workspace");
  await until(() => !dialog.isOpen());
  assert.deepEqual([listed(), find(".workspaces-status").textContent], [["Acme5"], "acme2 deleted."]);
  await pickMore("Delete workspace…");
  await press("OK");
  assert.deepEqual(listed(), ["Acme5"]);
});
