/**
 * Tells which window is in front on Windows, and presses Ctrl+V there. The words themselves never come here: they are
 * on the clipboard.
 */
import { OWN_INPUT_MARK } from "./own-input-mark.ts";

/** The compiler that comes with Windows knows C# up to version 5. */
const PASTE_CODE = `
using System;
using System.Runtime.InteropServices;
using System.Threading;

public static class DictationPaste {
  [StructLayout(LayoutKind.Sequential)]
  struct KeyInput { public ushort vk, scan; public uint flags, time; public UIntPtr extra; }
  [StructLayout(LayoutKind.Sequential)]
  struct MouseInput { public int x, y; public uint data, flags, time; public UIntPtr extra; }
  // Windows checks the size, which the largest kind of input sets.
  [StructLayout(LayoutKind.Explicit)]
  struct AnyInput { [FieldOffset(0)] public KeyInput key; [FieldOffset(0)] public MouseInput mouse; }
  [StructLayout(LayoutKind.Sequential)]
  struct Input { public uint type; public AnyInput any; }

  [DllImport("user32.dll")]
  static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")]
  static extern short GetAsyncKeyState(int vk);
  [DllImport("user32.dll", SetLastError = true)]
  static extern uint SendInput(uint count, Input[] inputs, int size);

  const ushort CTRL = 17, ALT = 18, SPACE = 32, V = 86, RETURN = 13;

  public static string Target() {
    long window = GetForegroundWindow().ToInt64();
    return window == 0 ? "" : window.ToString();
  }

  static bool IsDown(int vk) { return (GetAsyncKeyState(vk) & 0x8000) != 0; }

  static Input Key(ushort vk, bool up) {
    Input input = new Input();
    input.type = 1;
    input.any.key.vk = vk;
    input.any.key.flags = up ? 2u : 0u;
    input.any.key.extra = (UIntPtr)${OWN_INPUT_MARK};
    return input;
  }

  static bool Press(params Input[] keys) {
    return SendInput((uint)keys.Length, keys, Marshal.SizeOf(typeof(Input))) == keys.Length;
  }

  public static void Paste(string target, bool enter) {
    DateTime end = DateTime.UtcNow.AddSeconds(5);
    while (IsDown(CTRL) || IsDown(ALT) || IsDown(SPACE)) {
      if (DateTime.UtcNow > end) throw new Exception("Let go of the keys to paste.");
      Thread.Sleep(20);
    }
    if (Target() != target) throw new Exception("The focused window changed.");
    if (!Press(Key(CTRL, false), Key(V, false), Key(V, true), Key(CTRL, true)))
      throw new Exception("Windows blocked pasting.");
    if (!enter) return;
    // The app must have taken the words first.
    Thread.Sleep(80);
    Press(Key(RETURN, false), Key(RETURN, true));
  }
}
`;

export const PASTE_SCRIPT = `$ErrorActionPreference = 'Stop'
Add-Type -TypeDefinition @'${PASTE_CODE}'@
function Say($record) {
  [Console]::Out.WriteLine((ConvertTo-Json -Compress $record))
  [Console]::Out.Flush()
}
Say @{ ready = $true }
while ($line = [Console]::In.ReadLine()) {
  $request = $null
  try {
    $request = ConvertFrom-Json $line
    $reply = @{ id = $request.id; ok = $true }
    switch ($request.action) {
      'target' { $reply.target = [DictationPaste]::Target() }
      'paste' { [DictationPaste]::Paste($request.target, $request.enter) }
      default { throw 'Unknown paste action.' }
    }
    Say $reply
  } catch {
    Say @{ id = $request.id; ok = $false; error = $_.Exception.GetBaseException().Message }
  }
}
`;
