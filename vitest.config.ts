import { playwright } from '@vitest/browser-playwright';
import react from '@vitejs/plugin-react';
import tailwindcss from '@tailwindcss/vite';
import { defineConfig } from 'vitest/config';
import { quietSwitches } from './src/main/platform/window/browserSwitches.ts';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          environment: 'node',
          include: ['src/**/*.test.ts', 'tests/**/*.test.ts', 'scripts/**/*.test.ts'],
          setupFiles: ['tests/support/setup.ts'],
          // Generous: the real work of these tests is much shorter, but machines are busy.
          testTimeout: 180_000,
          expect: { poll: { timeout: 30_000 } },
          hookTimeout: 180_000,
        },
      },
      {
        plugins: [react(), tailwindcss()],
        // What is found only in the middle of a run reloads the page, and gets a React of its own.
        optimizeDeps: {
          exclude: ['@iconify-icons/logos'],
          include: [
            '@blocknote/core',
            '@blocknote/core/extensions',
            '@blocknote/react',
            '@blocknote/ariakit',
            '@blocknote/code-block',
            'ag-grid-community',
            'ag-grid-react',
            'docx-preview',
            'dompurify',
            'papaparse',
            'prosemirror-commands',
            'prosemirror-keymap',
            'prosemirror-model',
            'prosemirror-state',
            'prosemirror-view',
            '@xyflow/react',
            '@dagrejs/dagre',
          ],
        },
        test: {
          name: 'window',
          include: ['src/renderer/**/*.test.tsx'],
          setupFiles: ['tests/support/setupWindow.ts'],
          testTimeout: 180_000,
          expect: { poll: { timeout: 30_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: {
                executablePath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium',
                args: quietSwitches(),
              },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
