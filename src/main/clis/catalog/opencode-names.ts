import { capitalised } from "../../../common/rules/capitalised.ts";

const BRANDS = "DeepSeek Kimi Qwen Claude Gemini MiniMax MiMo Nemotron Inkling LongCat Mistral Grok Muse Hy";
const ACRONYMS = "GPT GLM AI VL API LLM";
const KNOWN_WORDS = `${BRANDS} ${ACRONYMS}`.split(" ");

/** A name for people: `zai/glm-4-5` reads "zai / GLM 4.5". The provider tells two offers of one model apart. */
export function opencodeLabel(id: string): string {
  const slash = id.indexOf("/");
  const [provider, model] = slash > 0 ? [id.slice(0, slash), id.slice(slash + 1)] : ["", id];
  const words = model.split(/[-_/]/).filter(Boolean).map(spell);
  const name = words.join(" ").replaceAll(/(\d) (\d)/g, "$1.$2") || model;
  return provider && provider !== "opencode" ? `${provider} / ${name}` : name;
}

function spell(word: string): string {
  const known = KNOWN_WORDS.find((spelling) => spelling.toLowerCase() === word.toLowerCase());
  return known ?? capitalised(word);
}
