/** The project in which chats about a meeting run. It lies in Documents, where what an agent writes is easy to find. */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { zpDash } from "../../common/contract/app.ts";
import { inDocuments } from "../base/files/documents.ts";
import { codeOf } from "../base/files/whole-file.ts";
import { type PageRegistry, reasonOf } from "../base/page-registry.ts";

const README = `# Tamsel Meetings

Chats started from "Ask about this meeting" in Tamsel run in this folder.
Agents read your meetings with the \`tamsel-meetings\` command. Files they
write for you, like a drafted follow-up email, are saved here.
`;

export function registerMeetingsFolder(registry: PageRegistry, home: string): void {
  registry.handle(zpDash.members.ensureMeetingsProject, async () => {
    const path = inDocuments(home, "Tamsel Meetings");
    try {
      await mkdir(path, { recursive: true });
      await writeFile(join(path, "README.md"), README, { flag: "wx" }).catch((error) => {
        if (codeOf(error) !== "EEXIST") throw error;
      });
      return { ok: true, path };
    } catch (error) {
      return { ok: false, error: `Could not create the Meetings folder: ${reasonOf(error)}` };
    }
  });
}
