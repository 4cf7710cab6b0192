/** The agents of one project on the user's phone. While nothing is shared, none of it is loaded and nothing listens. */

import { type RemotePairing, type RemoteStatus, zpRemote } from "../../common/contract/remote.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import type { Domain } from "../base/domain.ts";
import { onFirstUse } from "../base/first-use.ts";
import type { Host } from "../base/host.ts";
import { messageOf, type PageRegistry } from "../base/page-registry.ts";
import type { FolderUser } from "../projects/index.ts";
import type { RemoteAccess, RemoteNeeds } from "./remote-access.ts";
import { offStatus } from "./status.ts";

export interface Remote extends Domain {
  readonly folderUser: FolderUser;
  /** Cuts every phone off. Sharing can be started again. */
  stop(): Promise<void>;
}

interface Needs extends Omit<RemoteNeeds, "call"> {
  /** The developer's window for trying it, where nobody signs in. */
  isPrototype: boolean;
}

export function createRemote(host: Host, { isPrototype, ...needs }: Needs): Remote {
  const { account } = host;
  let registry: PageRegistry;
  const access = onFirstUse(async () => {
    const { RemoteAccess } = await import("./remote-access.ts");
    return new RemoteAccess(host, { ...needs, call: registry.callForPhone });
  });
  const status = () => access.loaded?.status() ?? offStatus(needs.cloud, account);
  const isAllowed = () =>
    isPrototype || (account.features()?.remoteAccess === true && !account.isBeingDeleted());
  const stop = async () => void (await access.loaded?.stop());

  /** Answers a request. A failure is told in the status. */
  async function answer(
    act: (access: RemoteAccess) => RemotePairing | Promise<RemotePairing>,
  ): Promise<RemotePairing> {
    try {
      return await act(await access.load());
    } catch (error) {
      const now = status();
      return { ...now, state: now.state === "on" ? "on" : "error", error: messageOf(error) };
    }
  }

  /** Stops sharing when the shared folder has gone, since phones would find no chat there. */
  const stopSharing = (isGone: (folder: string) => boolean) =>
    isGone(access.loaded?.sharedFolder ?? "") ? stop() : undefined;

  return {
    stop,
    folderUser: {
      moved: ({ source }) => stopSharing((folder) => holdsPath(source, folder)),
      deleted: ({ covers, worktreeId }) =>
        worktreeId ? access.loaded?.forgetWorktree(worktreeId) : stopSharing(covers),
    },

    operations(pages) {
      registry = pages;
      const { members } = zpRemote;
      const refused: RemoteStatus & { allowed: false } = {
        ...offStatus(needs.cloud, { currentUser: () => null }),
        state: "error",
        error: "Remote access can only be managed from the Tamsel window.",
        allowed: false,
      };
      pages.handle(members.status, () => ({ ...status(), allowed: isAllowed() }), { refused });
      pages.handle(
        members.start,
        async (_, project) => {
          if (isAllowed() && !host.quit.isQuitting()) return answer((remote) => remote.start(project));
          const error = "Remote access is not available for this account yet.";
          return { ...status(), state: "error", error, allowed: false };
        },
        { refused },
      );
      pages.handle(members.stop, () => answer((remote) => remote.stop()), { refused });
      pages.handle(members.pairing, () => answer((remote) => remote.pairing()), { refused });
      pages.handle(members.renew, () => answer((remote) => remote.renew()), { refused });
      pages.handle(
        members.approve,
        (_, sent) => {
          const { browserId, allow, name } = fieldsOf(sent);
          return answer((remote) => remote.approve(textOf(browserId), allow === true, textOf(name)));
        },
        { refused },
      );
      pages.handle(
        members.revoke,
        (_, sent) => answer((remote) => remote.revoke(textOf(fieldsOf(sent).browserId))),
        { refused },
      );
    },
    quitSteps: { stopIntake: { phones: stop } },
  };
}
