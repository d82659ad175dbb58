export { createPageRenderer } from './createPageRenderer.ts';
