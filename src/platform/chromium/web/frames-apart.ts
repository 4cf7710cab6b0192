/** Sessions with a page's frames for somebody beside the host. */
import type { FrameFollower } from "../../web-view.ts";
import type { Session } from "../devtools.ts";
import type { Frames } from "./frames.ts";

/**
 * Each session is asked for by the frame's id. A second `Target.setAutoAttach` on the page would make the browser drop
 * the frames that the host holds just then, and these would stay blank.
 */
export function followFramesApart(control: Session, page: Session, frames: Frames) {
  const asked = new Set<string>();
  const sessions = new Set<string>();
  const listening: (() => void)[] = [];

  async function attach(targetId: string): Promise<void> {
    asked.add(targetId);
    // The frame may be gone by now.
    await control
      .send("Target.attachToTarget", { targetId, flatten: true })
      .catch(() => asked.delete(targetId));
  }

  return {
    async follow({ came, gone }: FrameFollower): Promise<void> {
      listening.push(
        // The event comes before the answer, and always before the frame's end.
        control.on("Target.attachedToTarget", ({ sessionId, targetInfo: { targetId } }) => {
          if (!asked.delete(targetId)) return;
          sessions.add(sessionId);
          came(targetId, sessionId);
        }),
        control.on("Target.detachedFromTarget", ({ sessionId }) => {
          if (sessions.delete(sessionId)) gone(sessionId);
        }),
        page.on("Target.attachedToTarget", ({ targetInfo }) => void attach(targetInfo.targetId)),
      );
      await Promise.all(frames.foreign().map(attach));
    },
    end() {
      for (const stop of listening) stop();
      for (const sessionId of sessions)
        control.send("Target.detachFromTarget", { sessionId }).catch(() => {});
    },
  };
}
