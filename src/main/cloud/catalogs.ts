/** What the cloud publishes for everyone. None of these rejects: on null a caller keeps the copy it has. */
import type { FaqEntry } from "../../common/contract/records/app.ts";
import { type Fields, isFields, listOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import { FALLBACK_FAQS } from "./fallback-faqs.ts";

/** The cloud still serves these to older versions. */
const RETIRED_FAQ_IDS = ["formatter", "hindi"];

export interface Catalogs {
  /** Never empty. */
  fetchFaqs(): Promise<FaqEntry[]>;
  fetchGlobalDictionary(): Promise<Fields | null>;
  fetchAgentModelCatalog(): Promise<Fields | null>;
}

export function createCatalogs(cloudFetch: CloudFetch): Catalogs {
  let helpCatalog: Fields | null = null;

  async function read(name: string, isUsable: (answer: Fields) => boolean): Promise<Fields | null> {
    const answer = await cloudFetch("GET", `/catalog/${name}`).catch(() => null);
    return answer && isUsable(answer) ? answer : null;
  }

  async function fetchCatalog(): Promise<Fields | null> {
    const fetched = helpCatalog ?? (await read("formatter", ({ faqs }) => listOf(faqs).length > 0));
    helpCatalog ??= fetched;
    return helpCatalog;
  }

  return {
    async fetchFaqs() {
      const faqs = recordsOf((await fetchCatalog())?.faqs)
        .map(({ id, cat, q, a }) => ({ id: textOf(id), cat: textOf(cat), q: textOf(q), a: textOf(a) }))
        .filter(({ id }) => !RETIRED_FAQ_IDS.includes(id.trim().toLowerCase()));
      return faqs.length > 0 ? faqs : [...FALLBACK_FAQS];
    },
    fetchGlobalDictionary: () => read("dictionary", ({ entries }) => Array.isArray(entries)),
    fetchAgentModelCatalog: () => read("agent-models", ({ agents }) => isFields(agents)),
  };
}
