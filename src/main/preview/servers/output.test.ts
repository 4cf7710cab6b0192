import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import test from "node:test";
import { setImmediate } from "node:timers/promises";
import { readOutput } from "./output.ts";

test("the address is found through colours and however the output is cut", async () => {
  const cases: [chunks: string[], url: string, port: number][] = [
    [
      ["Local: \x1b[36mhttp://localhost:\x1b[1m51", "73\x1b[2", "2m/\x1b[39m\n"],
      "http://localhost:5173/",
      5173,
    ],
    [["see https://example.com and HTTP://0.0.0.0:8080,\r\n"], "http://localhost:8080/", 8080],
    [["(https://127.0.0.1)\n", "http://localhost:9999\n"], "https://localhost/", 443],
    [["no line feed after http://[::1]:3000/app"], "http://localhost:3000/app", 3000],
  ];
  for (const [chunks, url, port] of cases) {
    const stream = new PassThrough();
    const output = readOutput([stream]);
    for (const chunk of chunks) {
      stream.write(chunk);
      await setImmediate();
      output.address();
    }
    assert.deepEqual(output.address(), { url, port });
  }
});
