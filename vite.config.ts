import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import tailwindcss from '@tailwindcss/vite';
import { defineConfig, type Plugin } from 'vite';

/** In development the policy comes with the response alone, which admits the scripts that reload the page. */
const developmentPolicy: Plugin = {
  name: 'development-policy',
  apply: 'serve',
  transformIndexHtml: {
    order: 'pre',
    handler: (html) => html.replace(/<meta\s+http-equiv="Content-Security-Policy"[^>]*>/, ''),
  },
};

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

export default defineConfig({
  root: folder('src/renderer'),
  base: '/',
  plugins: [react(), tailwindcss(), developmentPolicy],
  build: {
    outDir: folder('dist/window'),
    emptyOutDir: true,
    // The window runs in a browser that keeps itself current.
    target: 'baseline-widely-available',
    // The page's security policy lets scripts come from files only.
    assetsInlineLimit: 0,
    // In kilobytes before compression; about 400 of them reach the window.
    chunkSizeWarningLimit: 1300,
    // What both sides share only declares. Of its indexes, only what a screen names comes along.
    rolldownOptions: { treeshake: { moduleSideEffects: [{ test: /\/src\/shared\//, sideEffects: false }] } },
  },
});
