import assert from "node:assert/strict";
import { test } from "node:test";
import { Signal } from "../../platform/signal.ts";
import type { Notifications } from "../notifications/index.ts";
import { tellOfLockedSecrets } from "./locked-secrets.ts";

test("the card of a locked keyring comes back until the keyring has been opened", async () => {
  const refused = new Signal();
  const clicks: (() => unknown)[] = [];
  let isOpen = false;
  tellOfLockedSecrets(
    { os: "linux", secrets: { onRefused: refused.listen, unlock: async () => isOpen } },
    {
      showCard({ onClick }) {
        clicks.push(onClick!);
        return {} as ReturnType<Notifications["showCard"]>;
      },
    },
  );
  refused.emit();
  await clicks[0]!();
  assert.equal(clicks.length, 2);
  isOpen = true;
  await clicks[1]!();
  assert.equal(clicks.length, 2);
});
