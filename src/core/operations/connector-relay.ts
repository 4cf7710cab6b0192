/*
 * Connects the pages' connector request to whatever part manages connectors, and turns its
 * failures into ordinary answers. A caller that the registry refuses gets a fixed answer of the
 * same shape, so a page can handle both alike.
 */
import { messageOf, type PageRegistry } from "../../base/page-registry.ts";
import type { Answer } from "../../contract/answers.ts";
import { type ConnectorFacts, zpConnectors } from "../../contract/small-objects.ts";
import type { Sender } from "../../platform/desktop.ts";

export interface ConnectorsPart {
  handle(sender: Sender, action: string, payload: Record<string, unknown>): Promise<Answer<ConnectorFacts>>;
}

export function registerConnectors(registry: PageRegistry, connectors: ConnectorsPart): void {
  registry.handle(
    zpConnectors.members.request,
    async (sender, { action, payload }) => {
      try {
        // The `await` matters: without it a rejected promise would leave the `try` before the
        // catch could see it.
        return await connectors.handle(sender, action, payload ?? {});
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      }
    },
    { refused: { ok: false, error: "Connectors can only be managed from the Tamsel dashboard." } },
  );
}
