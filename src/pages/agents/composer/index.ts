export { bindComposer } from "./composer-controls.ts";
export { buildComposer } from "./composer-elements.ts";
export { bindComposerWindow, loadComposerStores, loadModels } from "./composer-start.ts";
export { renderComposer } from "./render-composer.ts";
