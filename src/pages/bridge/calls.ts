/** Builds a page's side of the bridge objects that the contract declares. */

import { type WindowMembers, windowObjects } from "../../common/contract/index.ts";
import {
  type BridgeObject,
  type GivenMembers,
  isMember,
  type Member,
  type Members,
  type PageObject,
} from "../../common/contract/operations.ts";
import type { PageTransport } from "../../platform/page-transport.ts";
import { guarded } from "../shared/guarded.ts";
import { afterPresses } from "./after-presses.ts";

/**
 * Exposes every object that names the page's kind. If one can't be exposed, the page still gets the others.
 */
export function exposeObjects(
  transport: PageTransport,
  given: { [Name in keyof WindowMembers]?: GivenMembers<WindowMembers[Name]> } = {},
): void {
  const own = windowObjects.filter(({ pages }) => pages.some((kind) => kind === transport.kind));
  const unhurried = afterPresses(transport);
  for (const object of own)
    guarded(() => exposeObject<Members>(unhurried, object, given[object.objectName] ?? {}));
}

/** Puts an object on the page's window. `given` holds the members that are answered in the page itself. */
export function exposeObject<Group extends Members>(
  transport: PageTransport,
  object: BridgeObject<Group>,
  given: GivenMembers<Group>,
): void {
  transport.expose(object.objectName, pageObject(transport, object, given));
}

/**
 * A bridge object that isn't put on the window: for calls that the bridge script makes and the page must not.
 */
export function pageObject<Group extends Members>(
  transport: PageTransport,
  object: BridgeObject<Group>,
  given: GivenMembers<Group>,
): PageObject<Group> {
  return frozen(pageGroup(transport, object.members, given)) as PageObject<Group>;
}

function pageGroup(
  transport: PageTransport,
  group: Members,
  given: Readonly<Record<string, unknown>>,
): object {
  return Object.fromEntries(
    Object.entries(group).map(([key, entry]) => [
      key,
      isMember(entry) ? pageMember(transport, entry, given[key]) : pageGroup(transport, entry, {}),
    ]),
  );
}

function pageMember(transport: PageTransport, member: Member, given: unknown): unknown {
  switch (member.kind) {
    case "request":
      return async (...args: unknown[]) => transport.request(member.name, member.send(...args));
    case "notice":
      return (...args: unknown[]) => {
        for (const piece of member.cut?.(...args) ?? [args]) {
          transport.notice(member.name, member.send(...piece));
        }
      };
    case "push": {
      const subscribe = (callback: (...heard: unknown[]) => void) =>
        transport.on(member.channel, (payload) => {
          try {
            const heard = member.hear(payload);
            if (heard) callback(...heard);
          } catch (error) {
            // Thrown on, the error would keep this push from the callbacks that are called next.
            reportError(error);
          }
        });
      if (!member.lasting) return subscribe;
      return (callback: (...heard: unknown[]) => void) => {
        subscribe(callback);
      };
    }
    case "given":
      return given;
  }
}

function frozen<Value>(value: Value): Value {
  if ((typeof value === "object" && value !== null) || typeof value === "function") {
    Object.values(value).forEach(frozen);
    Object.freeze(value);
  }
  return value;
}
