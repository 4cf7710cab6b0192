/** Links to a video call. The address comes from whoever sent the invitation. */

import type { Done } from "../../common/contract/answers.ts";
import { zpDash } from "../../common/contract/app.ts";
import type { Shell } from "../../platform/desktop.ts";
import { answerWith, type PageRegistry } from "../base/page-registry.ts";

export interface MeetingLinkParts {
  shell: Pick<Shell, "openExternal">;
  /** The one host whose meetings may be opened. */
  meetHost: string;
}

export interface MeetingLinks {
  /** Whether "Join" can be offered for it. */
  isMeet(url: string): boolean;
  /** Never rejects. */
  open(url: string): Promise<Done>;
  register(registry: PageRegistry): void;
}

export function createMeetingLinks({ shell, meetHost }: MeetingLinkParts): MeetingLinks {
  function addressOf(url: string): URL | null {
    const address = URL.parse(url);
    return address?.protocol === "https:" && address.host === meetHost ? address : null;
  }

  async function open(url: string): Promise<Done> {
    const address = addressOf(url);
    if (!address) return { ok: false, error: "Invalid Google Meet link" };
    // The address that was checked is opened, and not the text that was sent.
    return answerWith(() => shell.openExternal(address.href));
  }

  return {
    isMeet: (url) => addressOf(url) !== null,
    open,
    register: (registry) => registry.handle(zpDash.members.calendarJoinMeeting, (_sender, url) => open(url)),
  };
}
