/** Claude Code's own commands. The skills that it brings along aren't among them. */

const WITH_A_WORD =
  names(`auto-mode-setup autocompact color compact doctor effort fast focus goal loop mcp model
  output-style rename reload-plugins team-onboarding`);

const ALONE =
  names(`add-dir advisor agents btw bug clear config context cost design-consent design-revoke exit export
  extra-usage feedback heapdump help hooks ide import insights install-github-app keybindings list-agents login logout
  memory mobile permissions plugin privacy-settings recap release-notes reload-skills remote-control resume rewind sandbox
  skill-doctor stats status statusline stickers tasks terminal-setup theme todos ultrareview upgrade usage usage-credits
  vim workflow-launch-exec`);

/** Claude doesn't list these commands. If one of the names is listed, it is a skill of the user's. */
const UNLISTED =
  names(`android app bashes branch checkpoint chrome desktop diff fork ios marketplace name new passes plan
  plugins quit rc remote-env reset session settings skills teleport undo voice`);

export const CLAUDE_BUILTINS = new Set([...WITH_A_WORD, ...ALONE]);

/** The commands that take no word behind them. Only "/config" takes one, in the form "name=value". */
export const TAKES_NO_WORD = new Set([...ALONE, ...UNLISTED]);

function names(text: string): string[] {
  return text.split(/\s+/);
}
