import "./dashboard.css";
import { assertAccessible } from "../../../test/pages/accessibility.ts";
import "../../../test/pages/agents/view.ts";
import { person, test, until } from "../../../test/pages/harness.ts";
import { one } from "../design/page.fixture.ts";
import { initProfile } from "./account-menu.ts";
import { createFrame } from "./frame.ts";
import { SCREENS } from "./screens.ts";

test("the frame is accessible around Home, Settings and the Agents view, and with the account menu open", async () => {
  const user = { sub: "1", email: "ada@example.com" };
  Object.assign(window.zpDash, { authStatus: async () => ({ authenticated: true, user }) });
  const { railFoot, showView } = createFrame(SCREENS);
  await initProfile({ place: railFoot, showView, setOwnerName() {} });
  for (const view of ["today", "settings", "agents"] as const) {
    showView(view);
    await until(() => one(`#view-${view}`).textContent, view);
    await assertAccessible(view);
  }
  await person.click(one('[aria-label="Account"]'));
  await assertAccessible("the account menu");
});
