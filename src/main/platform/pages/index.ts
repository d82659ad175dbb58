export { createPageRenderer, PageRenderError } from './createPageRenderer.ts';
