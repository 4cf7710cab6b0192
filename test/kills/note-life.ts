/** Runs in the place of the app's entry: its user writes to a helper, whose main agent is told to be free or not. */
import { makeProject, newChat, visitAgents } from "../journeys/visitor.ts";
import { thisApp } from "./this-app.ts";

const note = process.env.TAMSEL_NOTE;
if (note) {
  const visitor = await visitAgents(thisApp);
  await makeProject(thisApp, visitor, note);
  await newChat(visitor);
  await visitor.fill(`Delegate before the ${note} note`);
  await visitor.use(".agent-helper-line");
  await visitor.sees(".agent-helper-box textarea");
  await visitor.page.run("document.querySelector('.agent-helper-box textarea').focus()");
  await visitor.fill(`the ${note} note`);
}
