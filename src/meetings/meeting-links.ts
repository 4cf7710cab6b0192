/** "Join" beside a calendar entry. The address comes from whoever sent the invitation. */

import { messageOf, type PageRegistry } from "../base/page-registry.ts";
import { zpDash } from "../contract/zp-dash.ts";
import type { Shell } from "../platform/desktop.ts";

export interface MeetingLinkParts {
  shell: Pick<Shell, "openExternal">;
  /** The one host whose meetings may be opened. */
  meetHost: string;
}

export function registerMeetingLinks(registry: PageRegistry, { shell, meetHost }: MeetingLinkParts): void {
  registry.handle(zpDash.members.calendarJoinMeeting, async (_sender, url) => {
    const address = URL.parse(url);
    if (address?.protocol !== "https:" || address.host !== meetHost) {
      return { ok: false, error: "Invalid Google Meet link" };
    }
    try {
      // Not the text that came: what was checked is what gets opened.
      await shell.openExternal(address.href);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  });
}
