import assert from "node:assert/strict";
import test from "node:test";
import {
  canNavigateBrowser,
  documentLinkTarget,
  mayBeLocalFile,
  normalizeBrowserAddress,
  popupTarget,
  popupWindowTitle,
  previewLoadTarget,
  readableAddress,
} from "./address.ts";
import { loadFailure } from "./load-failures.ts";

test("an address is shown with its letters, and leads to the same page when it is sent again", () => {
  const cases = {
    "http://localhost/gr%C3%B6%C3%9Fe?q=%D0%A5%D0%BB%D0%B5%D0%B1#%E6%97%A5":
      "http://localhost/größe?q=Хлеб#日",
    // A slash, a percent sign, a blank that nobody sees, and no UTF-8.
    "http://localhost/a%2Fb%25?%E2%80%8B&%FF": "http://localhost/a%2Fb%25?%E2%80%8B&%FF",
  };
  for (const [url, shown] of Object.entries(cases)) {
    assert.equal(readableAddress(url), shown);
    assert.deepEqual(normalizeBrowserAddress(shown), { ok: true, url });
  }
});

test("whatever may be a file's name is looked for on this computer first", () => {
  for (const typed of ["a.ipynb", "report.zip", "notes.txt", "readme", "docs/a.png", "/etc/passwd"])
    assert.equal(mayBeLocalFile(typed), true, typed);
  for (const typed of ["localhost:3000", "green tea", "https://a.test/b.md"])
    assert.equal(mayBeLocalFile(typed), false, typed);
});

test("what is typed becomes an address, a search or a refusal", () => {
  const notHtml = "Choose a local HTML page (.html, .htm or .xhtml).";
  const notWeb = "Enter a web address or a local HTML page.";
  const cases = {
    " localhost:3000 ": "http://localhost:3000/",
    "LOCALHOST:3000?a=1": "http://localhost:3000/?a=1",
    "127.0.0.1:5173/app": "http://127.0.0.1:5173/app",
    "[::1]:8080": "http://[::1]:8080/",
    "192.168.1.20:3000": "https://192.168.1.20:3000/",
    "notes.txt": "https://notes.txt/",
    "green tea": "https://www.google.com/search?q=green%20tea",
    "next.js docs": "https://www.google.com/search?q=next.js%20docs",
    "tcp/ip explained": "https://www.google.com/search?q=tcp%2Fip%20explained",
    "app.localhost:3000": "http://app.localhost:3000/",
    "~/site/index.htm": "No file at ~/site/index.htm",
    "docs/bantham.png": "No file at docs/bantham.png",
    "my docs/plan 2.md": "No file at my docs/plan 2.md",
    "/me/a#b.htm": "file:///me/a%23b.htm",
    "C:\\site\\index.HTM": "file:///C:/site/index.HTM",
    "file:///a.html?x#y": "file:///a.html?x#y",
    "/etc/passwd": notHtml,
    "file://server/a.html": notHtml,
    "file:///etc/passwd%00.html": notHtml,
    "file:///a%2Fb.html": notHtml,
    "file:///a%zz.html": "That local page address is not valid.",
    "about:blank": notWeb,
    "javascript:alert(1)": notWeb,
    "https://": "That address is not valid.",
    " ": "Enter an address or search.",
  };
  for (const [typed, expected] of Object.entries(cases)) {
    const checked = normalizeBrowserAddress(typed);
    assert.equal(checked.ok ? checked.url : checked.error, expected, typed);
  }
});

test("only a local page may go to a local page", () => {
  assert.equal(canNavigateBrowser("file:///a.html", "https://a.test/"), false);
  assert.equal(canNavigateBrowser("file:///a.html", "file:///b.html"), true);
  assert.equal(canNavigateBrowser("file:///a.txt", "file:///b.html"), false);
  assert.equal(canNavigateBrowser("about:blank", "https://a.test/"), true);
});

test("only the page in front gets a window, and at most two", () => {
  const signIn = {
    url: "https://b.test/",
    currentUrl: "https://a.test/",
    sized: true,
    shown: true,
    openPopups: 1,
  };
  const cases = [
    [{}, "window"],
    [{ openPopups: 2 }, "tab"],
    [{ shown: false }, "tab"],
    [{ sized: false }, "tab"],
    [{ url: "about:blank" }, "window"],
    [{ url: "about:blank", sized: false }, "none"],
    [{ url: "file:///a.html" }, "none"],
  ] as const;
  for (const [change, target] of cases)
    assert.equal(popupTarget({ ...signIn, ...change }), target, JSON.stringify(change));
});

test("a window's title names the site", () => {
  assert.equal(popupWindowTitle("https://a.test:8/x", " Sign in "), "a.test:8 - Sign in");
  assert.equal(popupWindowTitle("https://a.test/", "a.test"), "a.test");
  assert.equal(popupWindowTitle("about:blank", ""), "Pop-up");
});

test("showing a web tab again loads nothing unless asked; a PDF tab follows its file", () => {
  const again = { kind: "browser", target: "new", loaded: "old" } as const;
  assert.equal(previewLoadTarget(again), "");
  for (const change of [{ loaded: "" }, { navigate: true }, { reload: true }, { kind: "pdf" as const }])
    assert.equal(previewLoadTarget({ ...again, ...change }), "new");
  assert.equal(previewLoadTarget({ kind: "pdf", target: "old", loaded: "old", navigate: true }), "");
});

test("a document's link leads to a bookmark, the web or mail, and nowhere else", () => {
  assert.deepEqual(documentLinkTarget("#a%20b"), { type: "bookmark", name: "a b" });
  assert.deepEqual(documentLinkTarget("#a%zz"), { type: "bookmark", name: "a%zz" });
  assert.deepEqual(documentLinkTarget("HTTP://A.test"), { type: "web", url: "http://a.test/" });
  assert.equal(documentLinkTarget("mailto:a@b.test").type, "mail");
  for (const link of ["#", "b.html", "file:///a.html", "javascript:1"])
    assert.equal(documentLinkTarget(link).type, "none", link);
});

test("a load that failed is told in a sentence, and never in the browser's code", () => {
  const cases = {
    ERR_CONNECTION_REFUSED: "Nothing answers at localhost:5173. Is its server running?",
    ERR_CONNECTION_TIMED_OUT: "localhost:5173 takes too long to answer.",
    "HTTP ERROR 500": "localhost:5173 answered with an error (500).",
    "HTTP ERROR 407":
      "The proxy on the way to localhost:5173 refuses the user name or password that this computer has for it.",
    ERR_HTTP2_PING_FAILED: "The page could not be loaded.",
  };
  for (const [code, sentence] of Object.entries(cases))
    assert.equal(loadFailure(code, "http://localhost:5173/a"), sentence);
});
