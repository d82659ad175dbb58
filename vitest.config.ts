import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { playwright } from '@vitest/browser-playwright';
import react from '@vitejs/plugin-react';
import tailwindcss from '@tailwindcss/vite';
import type { Plugin } from 'vite';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { quietSwitches } from './src/main/platform/window/browserSwitches.ts';
import { APPLICATION_PATIENCE_MS, patience } from './tests/support/patience.ts';

/** Tests that replace modules, load them anew or spy on their exports. */
const CHANGES_MODULES =
  /\bvi\.(?:mock|doMock|hoisted|importActual|resetModules)\(|import \* as (\w+) from[^]*vi\.spyOn\(\1,/;

// They become patterns, in which Windows' own separator means something else.
const testFiles = globSync('{src,tests,scripts}/**/*.test.ts', { cwd: import.meta.dirname }).map((file) =>
  file.replaceAll('\\', '/'),
);
const changesModules = (file: string) => CHANGES_MODULES.test(readFileSync(file, 'utf8'));
/** The window's modules are no plain TypeScript. */
const needVite = testFiles.filter((file) => /^src.renderer/.test(file) || changesModules(file));
/** What the window works out without a page. These tests take a moment, and loading its modules several seconds. */
const windowRules = needVite.filter((file) => !changesModules(file));

/**
 * Tests that start something which goes on, count what goes on, or set what `resetProcess` cannot set back. What a
 * process only says of itself changes nothing in it.
 */
const NEEDS_OWN_PROCESS =
  /\bprocess\.(?!(?:env|execPath|platform|arch|threadCpuUsage|getBuiltinModule)\b)|\bgetTimerCount\b|\bnew Worker\(|\bspawn(?:Sync)?\(|\bshowFatalError\b|\b(?:open(?:Workspace)?Database|initDb)\b|\bcheckRfpEmailSchema\b|\buseScans\b|\bstartRegistry\b|\bautoConnectFetch\b/;
/** The others share a few, which load the application once instead of anew for each file: a tenth of the time. */
const sharing = testFiles.filter(
  (file) =>
    file.startsWith('src/') &&
    !needVite.includes(file) &&
    !NEEDS_OWN_PROCESS.test(readFileSync(file, 'utf8')),
);
/** They start one application after another in a few processes, each with one browser. */
const applications = testFiles.filter((file) => {
  if (!file.startsWith('tests/') || needVite.includes(file)) return false;
  const text = readFileSync(file, 'utf8');
  return text.includes('testApp(') && !text.includes('ownBrowser');
});

const SHORT_FILES = 'node, shared';

/** Vitest goes by the names of its projects. Files of a moment keep every core busy until the end, long ones do not. */
class ShortFilesLast extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isShort = ({ project }: TestSpecification) => Number(project.name === SHORT_FILES);
    return (await super.sort(files)).toSorted((a, b) => isShort(a) - isShort(b));
  }
}

/** Each step of a test has that patience. How many steps there are says nothing about whether it works. */
const waiting = (patienceMs: number) => ({
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: patienceMs } },
  provide: { patienceMs },
});

const inNode = {
  environment: 'node',
  ...waiting(patience(10_000)),
  // Each test file has a process of its own, which would compile over a thousand modules again.
  env: {
    NODE_COMPILE_CACHE: join(import.meta.dirname, '.cache/compiled'),
    // Linux then hands out memory in large pages, a tenth less work while the application loads. Others ignore it.
    GLIBC_TUNABLES: 'glibc.malloc.hugetlb=1',
  },
  // Tests keep every core busy with processes, so that more threads in each only wake each other.
  execArgv: ['--v8-pool-size=1'],
};

/** As in the application, Node loads the sources as they stand: several times faster than through Vite. */
const asTheyStand = {
  ...inNode,
  setupFiles: ['tests/support/setupLoading.js', 'tests/support/setup.ts'],
  experimental: { viteModuleRunner: false, nodeLoader: false },
};

const SETUP_SHOWN = 'tests/support/setupShown.js';
const sharedProcess = { isolate: false, setupFiles: ['tests/support/setupSharing.js'] };

const withApplication = waiting(APPLICATION_PATIENCE_MS);

/** Where test files share the window's modules, each finds its stores as they were at first. */
const resettingStores = [
  { find: /^zustand$/, replacement: join(import.meta.dirname, 'tests/support/resettingStores.ts') },
];

/** Maps of packages are four fifths of what a page loads, and nobody looks for a fault there. */
const packagesWithoutMaps: Plugin = {
  name: 'packages-without-maps',
  transform: {
    filter: { id: /\/node_modules\/\.vite\// },
    // Vite keeps the map of code that stays as it is.
    handler: (code) => ({ code: `${code}\n`, map: { mappings: '' } }),
  },
};

export default defineConfig({
  test: {
    sequence: { sequencer: ShortFilesLast },
    projects: [
      {
        test: {
          ...asTheyStand,
          name: 'node',
          include: ['{src,scripts}/**/*.test.ts'],
          exclude: [...needVite, ...sharing],
        },
      },
      {
        test: {
          ...asTheyStand,
          ...withApplication,
          setupFiles: [...asTheyStand.setupFiles, SETUP_SHOWN],
          name: 'whole application',
          include: ['tests/**/*.test.ts'],
          exclude: [...needVite, ...applications, 'tests/durability/**'],
        },
      },
      {
        test: {
          ...asTheyStand,
          ...withApplication,
          name: 'killed processes',
          include: ['tests/durability/**/*.test.ts'],
          globalSetup: 'tests/durability/buildPrograms.ts',
        },
      },
      {
        test: {
          ...asTheyStand,
          ...withApplication,
          ...sharedProcess,
          setupFiles: [...sharedProcess.setupFiles, SETUP_SHOWN],
          name: 'whole application, shared',
          include: applications,
        },
      },
      {
        test: {
          ...asTheyStand,
          ...sharedProcess,
          name: SHORT_FILES,
          include: sharing,
        },
      },
      {
        test: {
          ...inNode,
          name: 'node through vite',
          include: needVite,
          exclude: windowRules,
          setupFiles: ['tests/support/setup.ts'],
        },
      },
      {
        resolve: { alias: resettingStores },
        test: {
          ...inNode,
          name: 'node through vite, shared',
          include: windowRules,
          isolate: false,
          setupFiles: ['tests/support/setupRules.ts'],
        },
      },
      {
        plugins: [react(), tailwindcss(), packagesWithoutMaps],
        // The React that owners run. The one for development computes more, and only to warn its developers.
        oxc: { jsx: { development: false } },
        define: { 'process.env.NODE_ENV': '"production"' },
        resolve: {
          conditions: ['module', 'browser', 'production'],
          alias: resettingStores,
        },
        // What is found only in the middle of a run reloads the page, and gets a React of its own. In a folder with
        // brackets in its name nothing is found before.
        optimizeDeps: {
          rolldownOptions: { transform: { define: { 'process.env.NODE_ENV': '"production"' } } },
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
            '@borgar/fx',
            '@formulajs/formulajs',
            'numfmt',
            '@tanstack/react-query',
            '@tanstack/react-virtual',
            '@trpc/client',
            '@trpc/react-query',
            '@trpc/server',
            '@trpc/server/observable',
            'clsx',
            'cronstrue',
            'lucide-react',
            'radix-ui',
            'react',
            'react-dom',
            'react-dom/client',
            'react-markdown',
            'react-resizable-panels',
            'react-router',
            'react-router/dom',
            'react/jsx-runtime',
            'recharts',
            'remark-gfm',
            'sonner',
            'tailwind-merge',
            'vitest-browser-react',
            'zod',
            'zustand/middleware',
            'zustand/react',
            'zustand/react/shallow',
            'zustand/vanilla',
          ],
        },
        test: {
          name: 'window',
          include: ['src/renderer/**/*.test.tsx'],
          setupFiles: ['tests/support/setupWindow.ts'],
          // They share a page, which loads the window once instead of anew for each file.
          isolate: false,
          ...waiting(patience(10_000)),
          // The first run on a machine makes the page wait until the packages are bundled, and the frame in it too.
          env: { VITEST_BROWSER_IFRAME_TIMEOUT: '180000' },
          browser: {
            enabled: true,
            headless: true,
            connectTimeout: 180_000,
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
