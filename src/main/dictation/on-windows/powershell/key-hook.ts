/**
 * Watches one key on Windows, whichever app is in front: it says when the key goes down and up, and when another key is
 * pressed with it. No other key is ever named. It ends with its input.
 */
import type { DescribedKey } from "./dictation-key.ts";
import { OWN_INPUT_MARK } from "./own-input-mark.ts";

/** The compiler that comes with Windows knows C# up to version 5. */
const KEY_HOOK_CODE = `
using System;
using System.Runtime.InteropServices;
using System.Threading;
using System.Windows.Forms;

public static class DictationKey {
  delegate IntPtr Hook(int code, IntPtr kind, IntPtr data);

  [StructLayout(LayoutKind.Sequential)]
  struct KeyEvent { public uint vk, scan, flags, time; public UIntPtr extra; }

  [DllImport("user32.dll", SetLastError = true)]
  static extern IntPtr SetWindowsHookEx(int type, Hook hook, IntPtr module, uint thread);
  [DllImport("user32.dll")]
  static extern IntPtr CallNextHookEx(IntPtr hook, int code, IntPtr kind, IntPtr data);
  [DllImport("user32.dll")]
  static extern short GetAsyncKeyState(int vk);
  [DllImport("kernel32.dll", CharSet = CharSet.Unicode)]
  static extern IntPtr GetModuleHandle(string name);

  const int WH_KEYBOARD_LL = 13;
  static uint key;
  static int[] mods;
  static bool swallow;
  static bool held;
  // Windows calls it for as long as the hook stands, so it must not be collected.
  static readonly Hook hook = OnKey;

  public static void Watch(uint watched, int[] modifiers, bool keep) {
    key = watched; mods = modifiers; swallow = keep;
    if (SetWindowsHookEx(WH_KEYBOARD_LL, hook, GetModuleHandle(null), 0) == IntPtr.Zero) {
      Say("{\\"type\\":\\"error\\",\\"code\\":" + Marshal.GetLastWin32Error() + "}");
      return;
    }
    Thread input = new Thread(delegate() {
      while (Console.In.ReadLine() != null) { }
      Environment.Exit(0);
    });
    input.IsBackground = true;
    input.Start();
    Say("{\\"type\\":\\"ready\\"}");
    Application.Run();
  }

  static void Say(string line) { Console.Out.WriteLine(line); Console.Out.Flush(); }

  static bool IsDown(int vk) { return (GetAsyncKeyState(vk) & 0x8000) != 0; }

  static bool ModifiersAreDown() {
    foreach (int mod in mods) if (!IsDown(mod) && !(mod == 91 && IsDown(92))) return false;
    return true;
  }

  // Left and right are one family.
  static int FamilyOf(uint vk) {
    switch (vk) {
      case 160: case 161: return 16;
      case 162: case 163: return 17;
      case 164: case 165: return 18;
      case 92: return 91;
      default: return (int)vk;
    }
  }

  static IntPtr OnKey(int code, IntPtr kind, IntPtr data) {
    if (code >= 0 && Handle((int)kind, (KeyEvent)Marshal.PtrToStructure(data, typeof(KeyEvent)))) return (IntPtr)1;
    return CallNextHookEx(IntPtr.Zero, code, kind, data);
  }

  // True keeps the key from the app in front.
  static bool Handle(int kind, KeyEvent pressed) {
    if (pressed.extra == (UIntPtr)${OWN_INPUT_MARK}) return false;
    bool down = kind == 0x100 || kind == 0x104;
    bool up = kind == 0x101 || kind == 0x105;
    if (pressed.vk == key) {
      if (down) {
        if (!held && ModifiersAreDown()) { held = true; Say("{\\"type\\":\\"down\\"}"); }
        return held && swallow;
      }
      if (!up || !held) return false;
      held = false;
      Say("{\\"type\\":\\"up\\"}");
      return swallow;
    }
    if (!held) return false;
    bool isModifier = Array.IndexOf(mods, FamilyOf(pressed.vk)) >= 0;
    if (up && isModifier) { held = false; Say("{\\"type\\":\\"up\\"}"); }
    if (down && !isModifier) Say("{\\"type\\":\\"chord\\"}");
    return false;
  }
}
`;

export function scriptFor({ vk, modVks, swallow }: DescribedKey): string {
  return `$ErrorActionPreference = 'Stop'
Add-Type -ReferencedAssemblies System.Windows.Forms -TypeDefinition @'${KEY_HOOK_CODE}'@
[DictationKey]::Watch(${vk}, [int[]]@(${modVks.join(", ")}), $${swallow})
`;
}
