/**
 * The store as the pages reach it: with the paths, the answers and the refusals of the backend program, so that every
 * screen works with either.
 */

import type { BackendResult } from "../../../../common/contract/records/backend.ts";
import { messageOf } from "../../../base/page-registry.ts";
import type { History } from "./history.ts";
import { HttpError } from "./http-error.ts";
import { queryBool, queryInt, queryValue, readBody, toInt } from "./request-values.ts";
import type { Switches } from "./switches.ts";
import type { EntryChanges, ExpansionChanges, WordLists } from "./word-lists.ts";

/**
 * Gives the data of a 200 answer, or throws an `HttpError` for a refusal. The handler at the end
 * makes the result of either.
 */
type Answer = (query: URLSearchParams, body: unknown) => unknown;
type Methods = Partial<Record<string, Answer>>;

/** Null for a path that the store doesn't own. */
export type HandleRequest = (method: string, path: string, body?: unknown) => BackendResult | null;

const text = { type: "text" } as const;
const optionalBool = { type: "bool", optional: true } as const;
/**
 * For changes to a row: a field that is left out and one sent as null both arrive as null.
 */
const optionalText = { ...text, optional: true };

export function createStoreRoutes(switches: Switches, history: History, lists: WordLists): HandleRequest {
  // Found by the exact path, without its query. The keys inside are methods in capitals.
  const fixed: Partial<Record<string, Methods>> = {
    "/api/continuous": {
      GET: () => ({ enabled: switches.continuous() }),
      POST(query) {
        // The value comes from the query, not from the body, and a request without `enabled` turns
        // the switch off. The answer reads the switch again after the change.
        switches.setContinuous(queryBool(query, "enabled"));
        return { enabled: switches.continuous() };
      },
    },
    "/api/auto-enter": {
      GET: () => ({ enabled: switches.autoEnter() }),
      POST(query) {
        switches.setAutoEnter(queryBool(query, "enabled"));
        return { enabled: switches.autoEnter() };
      },
    },
    "/api/stats/summary": { GET: history.summary },
    "/api/stats/daily": {
      // Whatever `tz` says other than exactly "local" means UTC.
      GET: (query) =>
        history.daily(queryInt(query, "days", 30), queryValue(query, "tz") === "local" ? "local" : "utc"),
    },
    "/api/stats/words": { GET: (query) => history.topWords(queryInt(query, "limit", 20)) },
    "/api/stats/phrases": { GET: (query) => history.topPhrases(queryInt(query, "limit", 20)) },
    "/api/history": { GET: (query) => history.history(queryInt(query, "limit", 50)) },

    "/api/dictionary": {
      GET: lists.listDictionary,
      POST(_, body) {
        // `replacement` may be left out and is then "", but a null is refused for both fields,
        // since neither is optional.
        const rules = { phrase: { ...text, required: true }, replacement: { ...text, default: "" } };
        const { phrase, replacement } = readBody(body, rules) as { phrase: string; replacement: string };
        return lists.addDictionaryEntry(phrase, replacement);
      },
    },
    "/api/dictionary/global": {
      GET: () => ({ entries: lists.globalDictionary() }),
      POST(_, body) {
        // Only the list as such is checked here, so its entries are passed on as unknown values.
        const { entries } = readBody(body, { entries: { type: "list", required: true } });
        return { count: lists.setGlobalDictionary(entries as unknown[]) };
      },
    },
    "/api/expansions": {
      GET: lists.listExpansions,
      POST(_, body) {
        const rules = { trigger: { ...text, required: true }, expanded_text: { ...text, required: true } };
        const { trigger, expanded_text } = readBody(body, rules) as Record<keyof typeof rules, string>;
        return lists.addExpansion(trigger, expanded_text);
      },
    },
    "/api/expansions/developer-pack": {
      GET: lists.developerPackInfo,
      POST: lists.addDeveloperPack,
      DELETE: lists.removeDeveloperPack,
    },
  };

  /** The row's id is checked before the body is read. */
  function rowMethods(pathname: string): Methods | null {
    // "/api/dictionary/7" gives "dictionary" and "7". Without a match, `list` is undefined and the
    // function ends with null. "/api/dictionary/global" matches as well, with "global" as the id.
    const [, list, sentId = ""] = /^\/api\/(dictionary|expansions)\/([^/]+)$/.exec(pathname) ?? [];
    if (list === "dictionary") {
      // A function, so that the id is read only when a method is answered, inside the handler's
      // `try`. Read at once, the "global" of a fixed path would throw before its own GET or POST
      // was found.
      const id = () => toInt(sentId, ["path", "entry_id"]);
      return {
        PUT(_, body) {
          const entry = id();
          const rules = { phrase: optionalText, replacement: optionalText, enabled: optionalBool };
          return lists.updateDictionaryEntry(entry, readBody(body, rules) as EntryChanges);
        },
        DELETE: () => deleted(lists.deleteDictionaryEntry(id()), "Entry not found"),
      };
    }
    if (list === "expansions") {
      const id = () => toInt(sentId, ["path", "expansion_id"]);
      return {
        PUT(_, body) {
          const expansion = id();
          const rules = { trigger: optionalText, expanded_text: optionalText, enabled: optionalBool };
          // The body's `expanded_text` is called `expandedText` in the changes that the lists
          // take.
          const { expanded_text: expandedText, ...rest } = readBody(body, rules);
          return lists.updateExpansion(expansion, { ...rest, expandedText } as ExpansionChanges);
        },
        DELETE: () => deleted(lists.deleteExpansion(id()), "Expansion not found"),
      };
    }
    return null;
  }

  return (method, path, body) => {
    // Only the first "?" parts path and query. Later ones are put back by the `join` below, so
    // "x?a=1?2" keeps "1?2" as its value.
    const [pathname = "", ...query] = path.split("?");
    // The fixed path goes first, so DELETE on "/api/expansions/developer-pack" removes the pack
    // and isn't taken for a row. A PUT there falls to the row's methods, which refuse the id with
    // 422.
    const routes = [fixed[pathname], rowMethods(pathname)].filter(
      (found) => found !== undefined && found !== null,
    );
    // Null leaves the path to the caller, whereas a known path with a method it lacks gets 405.
    if (routes.length === 0) return null;
    // An empty method counts as GET.
    const name = method.toUpperCase() || "GET";
    const answer = routes.find((methods) => methods[name])?.[name];
    if (!answer) return { status: 405, data: { detail: "Method Not Allowed" } };
    try {
      return { status: 200, data: answer(new URLSearchParams(query.join("?")), body) };
    } catch (error) {
      // A refusal keeps its own status and detail. Anything else, such as a save that failed,
      // becomes a 500 with `error` in place of `data`.
      if (error instanceof HttpError) return { status: error.status, data: { detail: error.detail } };
      return { status: 500, error: messageOf(error) };
    }
  };
}

/**
 * Turns a row that wasn't there into a 404, which the handler catches.
 */
function deleted(wasThere: boolean, missing: string): { deleted: true } {
  if (!wasThere) throw new HttpError(404, missing);
  return { deleted: true };
}
