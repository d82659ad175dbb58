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

/** The script that chooses the theme holds up the reading of the page, so the page's own is asked for before it. */
const themeLast: Plugin = {
  name: 'theme-last',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler: (html) =>
      html.replace(/(\s*<script src="\/theme\.js"><\/script>)([^]*?)(\s*<\/head>)/, '$2$1$3'),
  },
};

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));

export default defineConfig({
  root: folder('src/renderer'),
  base: '/',
  plugins: [react(), tailwindcss(), developmentPolicy, themeLast],
  build: {
    outDir: folder('dist/window'),
    emptyOutDir: true,
    // The window runs in a browser that keeps itself current.
    target: 'baseline-widely-available',
    // The page's security policy lets scripts come from files only.
    assetsInlineLimit: 0,
    // In kilobytes before compression; about 400 of them reach the window.
    chunkSizeWarningLimit: 1300,
    rolldownOptions: {
      // What both sides share only declares. Of its indexes, only what a screen names comes along.
      treeshake: { moduleSideEffects: [{ test: /\/src\/shared\//, sideEffects: false }] },
      output: {
        codeSplitting: {
          // Left alone, whatever two parts of the window share becomes a file of its own, and each costs the browser
          // and the main process a request. So what Home always loads after the page comes as one file, and so do the
          // icons of all other screens, which are tiny. What the page itself starts with has to be taken out first, or
          // it would move to Home's file with all else that Home is made of.
          groups: [
            { name: 'start', tags: ['$initial'], priority: 2 },
            { name: 'home', test: /[\\/]src[\\/]renderer[\\/]home[\\/]/, priority: 1 },
            { name: 'icons', test: /[\\/]lucide-react[\\/]/ },
          ],
        },
      },
    },
  },
});
