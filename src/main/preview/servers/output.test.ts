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

test("a taken port is known from what the server says, or else from its command", async () => {
  const python = "OSError: [Errno 98] Address already in use";
  const cases: [said: string, command: string, port: number | undefined][] = [
    ["Error: listen EADDRINUSE: address already in use :::3000", "node server.js --port 1", 3000],
    ["Address already in use\nPort 5000 is in use by another program.", "flask run", 5000],
    [python, "python3 -m http.server 8123", 8123],
    [python, "PYTHONHASHSEED=1234 uvicorn app:main --port=8124", 8124],
    [python, "FLASK_RUN_PORT=8125 python3 app.py", 8125],
    [python, "python3 app.py --workers 4000", undefined],
    ["Error: That port is already in use.", "python manage.py runserver 0.0.0.0:8126", 8126],
    ["Port 5173 is in use, trying another one...", "vite --port 5173", undefined],
  ];
  for (const [said, command, port] of cases) {
    const stream = new PassThrough();
    const output = readOutput([stream]);
    stream.write(`${said}\n`);
    await setImmediate();
    assert.equal(output.takenPort(command), port, `${said} ${command}`);
  }
});
