import assert from "node:assert/strict";
import test from "node:test";
import { freshStores } from "../../base/settings.fixture.ts";
import { preparePermissionIdentityReview } from "./permission-review.ts";

test("a new identity asks for a review of the permissions only from those who had granted some", (t) => {
  for (const wasOnboarded of [true, false]) {
    const { settings, flags } = freshStores(t);
    const launch = () => preparePermissionIdentityReview({ os: "darwin", isPackaged: true }, settings, flags);
    if (wasOnboarded) flags.markOnboarded({ dictation: true });
    launch();
    flags.markOnboarded({ dictation: true });
    launch();
    assert.equal(settings.isOn("permissionIdentityReviewNeeded"), wasOnboarded);
  }
});
