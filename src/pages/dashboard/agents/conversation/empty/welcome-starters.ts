import type { IconName } from "../../../../design/icons.ts";

export interface Starter {
  icon: IconName;
  /** For analytics. */
  name: string;
  title: string;
  sub: string;
  prompt: string;
}

const DEVICES: Record<string, { device: string; system: string }> = {
  darwin: { device: "Mac", system: "macOS" },
  win32: { device: "Windows PC", system: "Windows" },
  linux: { device: "Linux PC", system: "Linux" },
};

export function deviceWords(platform: string): { device: string; system: string } {
  return DEVICES[platform] ?? { device: "computer", system: "my operating system" };
}

export function welcomeStarters(platform: string): Starter[] {
  const { device, system } = deviceWords(platform);
  return [
    {
      icon: "globe",
      name: "website",
      title: "Build me a one-page website",
      sub: "Opens it in the preview, right here",
      prompt:
        "Build a one-page website about cooking, with a few sections and nice styling, then open it in the preview.",
    },
    {
      icon: "folder",
      name: "downloads",
      title: "Find the biggest files in my Downloads",
      sub: `Reads your ${device}; deletes nothing`,
      prompt:
        "List the 10 biggest files in my Downloads folder with their sizes. Do not delete or move anything.",
    },
    {
      icon: "calendar",
      name: "schedule",
      title: "Every weekday at 9 am, give me AI news",
      sub: "Sets up a schedule that runs on its own",
      prompt:
        "Every weekday at 9 am, give me a short summary of the most important AI news from the last day.",
    },
    {
      icon: "terminal",
      name: "battery",
      title: `Check my ${device}'s battery health`,
      sub: "Writes and runs a small script",
      prompt:
        `Write and run a small script for ${system} that tells me my ${device}'s battery health and cycle count, ` +
        "where available, in plain words. If there is no battery or a measurement is unavailable, say so.",
    },
  ];
}
