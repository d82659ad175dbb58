/*
 * Builds the linter's settings, above all the rules on which folder may import which. Two lists,
 * one for the main process and one for the window, give the folders from lowest to highest, and
 * each folder becomes an override that forbids what stands above or beside it. These overrides are
 * then joined with the general rules and with those for contracts, shared code, tests and scripts.
 * Where several overrides set the same rule for a file, the last one counts, so their order
 * matters and each must carry all the patterns it needs.
 */
import { defineConfig, type OxlintOverride } from 'oxlint';

/** The areas of the main process, lowest first. Areas on one line may not import each other. */
const layers = [
  ['config'],
  ['log'],
  ['platform'],
  ['db', 'lib'],
  ['models'],
  ['connections'],
  ['feed', 'files', 'web', 'analytics'],
  ['knowledge'],
  ['rooms/directory'],
  ['tools'],
  ['documents', 'plans'],
  ['datasets', 'oversight'],
  ['runtime'],
  ['browser', 'email'],
  ['engine'],
  ['authoring', 'packs', 'sharing'],
  [
    'rooms/artifacts',
    'rooms/cards',
    'rooms/definitions',
    'rooms/jobs',
    'rooms/learned',
    'rooms/moments',
    'rooms/requests',
    'rooms/reviews',
    'rooms/setup',
    'rooms/workspace',
    'rooms',
  ],
  ['programs/rfp', 'programs/expenses'],
  ['programs/inbox', 'onboarding'],
  ['home'],
  ['services'],
  ['router'],
  ['shell'],
];

/** The folders of the window, in the same way. Only routes.tsx stands above them all. */
const windowLayers = [
  ['ui'],
  ['shell'],
  ['browser'],
  ['chat'],
  ['connections', 'sharing'],
  ['playbooks', 'knowledge', 'cards'],
  ['runs', 'agents', 'documents'],
  ['rooms', 'settings'],
  ['programs/inbox', 'programs/rfp'],
  ['home', 'onboarding'],
];

/** The store and its helpers are one layer and use each other. */
const together = new Set(['db', 'lib']);

/** The areas that have others within them: of these only the files beside their index.ts are their own. */
const isAround = (area: string) => layers.flat().some((other) => other.startsWith(`${area}/`));
const filesOf = (area: string) => `#main/${area}/${isAround(area) ? '*.ts' : '**'}`;

/** Any file of an area but its index.ts, spelt out because the linter's expressions cannot look ahead. */
const insideOnly = {
  regex: `^#main/(${layers
    .flat()
    .filter((area) => !isAround(area))
    .join('|')})/([^i]|i[^n]|in[^d]|ind[^e]|inde[^x]|index[^.])`,
  message: 'Import another area through its index.ts; inside an area use relative paths.',
};

/**
 * Makes one override for each area, with `height` as the position of its row. Moving an area in
 * the list is therefore enough to change what it may import. Tests and fixtures are exempt and may
 * reach anywhere.
 */
const layerRules = layers.flatMap((areas, height) =>
  areas.map((area): OxlintOverride => {
    const above = layers.slice(height + 1).flat();
    // Neighbours in a row are forbidden to each other: `feed` may not import `files`, `web` or
    // `analytics`. For `db` and `lib` the list is empty, as both are in `together`.
    const beside = areas.filter((other) => other !== area && !together.has(area));
    // Empty only for `shell`, which stands alone in the top row. The pattern is then left out
    // below instead of being given an empty group.
    const forbidden = [...above, ...beside];
    // For an area with others within it, only the files directly in its folder match. Otherwise a
    // file of rooms/cards would fall under the override of `rooms` as well, which comes later and
    // would replace its patterns.
    return {
      files: [`src/main/${area}/${isAround(area) ? '' : '**/'}*.ts`],
      excludeFiles: ['**/*.test.ts', '**/*.fixture.ts'],
      rules: {
        'no-restricted-imports': [
          'error' as const,
          {
            patterns: [
              ...(forbidden.length > 0
                ? [
                    {
                      group: forbidden.map(filesOf),
                      message: 'This area stands higher: call it through src/main/contracts/.',
                    },
                  ]
                : []),
              { group: ['#renderer/**', 'react'], message: 'The main process knows nothing of the window.' },
              ...(area === 'platform'
                ? []
                : [
                    {
                      group: ['puppeteer-core'],
                      message: 'Only src/main/platform/ knows which engine draws the window.',
                    },
                  ]),
              insideOnly,
            ],
          },
        ],
      },
    };
  }),
);

/**
 * Type imports are let through because they vanish when TypeScript is compiled, so no code of the
 * main process or of Node gets into the window by them.
 */
const mainFromWindow = {
  group: ['#main/**', 'node:*'],
  message: 'The window reaches the main process through the procedure channel; types may be imported.',
  allowTypeImports: true,
};

/** Both sides share one type check, which knows the page's names and Node's alike. */
const notHere = (names: string[], where: string): ['error', ...{ name: string; message: string }[]] => [
  'error',
  ...names.map((name) => ({ name, message: `${where} has no ${name}.` })),
];

/**
 * The counterpart of `layerRules` for the window. Here no neighbours are exempt, and there is no
 * rule about index.ts.
 */
const windowLayerRules = windowLayers.flatMap((folders, height) =>
  folders.map((folder): OxlintOverride => {
    // The slice starts at the folder's own row, so it takes in the neighbours as well as all that
    // is higher; the filter then removes the folder itself. Thus `connections` may not import
    // `sharing` or `playbooks`, but may import `chat`.
    const forbidden = windowLayers
      .slice(height)
      .flat()
      .filter((other) => other !== folder);
    // routes.tsx is always in the group, so the group is never empty, whatever the folder.
    const higher = {
      group: ['#renderer/routes.tsx', ...forbidden.map((other) => `#renderer/${other}/**`)],
      message: 'This stands higher: have it handed in as a property, or registered.',
    };
    // `mainFromWindow` is repeated here because this entry replaces the import rule of the general
    // override for src/renderer. Without it, files in these folders could import from the main
    // process.
    return {
      files: [`src/renderer/${folder}/**/*.{ts,tsx}`],
      excludeFiles: ['**/*.test.ts', '**/*.test.tsx'],
      rules: { 'no-restricted-imports': ['error', { patterns: [mainFromWindow, higher] }] },
    };
  }),
);

/**
 * The rules here hold for all files until an override changes them: the two React hook rules are
 * off and come back for src/renderer, while `no-console` is on and is lifted for scripts and
 * benches. `windowLayerRules` must stay after the general entry for src/renderer, which would
 * otherwise undo the bans on higher folders.
 */
export default defineConfig({
  plugins: ['typescript', 'import', 'unicorn', 'oxc', 'react', 'promise', 'vitest'],
  categories: { correctness: 'error', perf: 'error' },
  options: { typeAware: true },
  ignorePatterns: ['dist', 'src/main/db/migrations'],
  rules: {
    'no-await-in-loop': 'off',
    'oxc/no-map-spread': 'off',
    'import/no-cycle': 'error',
    'typescript/no-explicit-any': 'error',
    'typescript/no-floating-promises': 'error',
    'typescript/no-misused-promises': ['error', { checksVoidReturn: { attributes: false } }],
    'typescript/no-non-null-assertion': 'error',
    'typescript/switch-exhaustiveness-check': ['error', { considerDefaultExhaustiveForUnions: true }],
    'typescript/consistent-type-imports': 'error',
    'typescript/unbound-method': 'off',
    'typescript/no-redundant-type-constituents': 'off',
    'react/rules-of-hooks': 'off',
    'react/exhaustive-deps': 'off',
    'react/react-in-jsx-scope': 'off',
    'vitest/expect-expect': 'off',
    'vitest/valid-title': 'off',
    'vitest/require-to-throw-message': 'off',
    'vitest/no-conditional-expect': 'off',
    'vitest/no-standalone-expect': 'off',
    'vitest/require-mock-type-parameters': 'off',
    eqeqeq: ['error', 'always', { null: 'ignore' }],
    'no-console': 'error',
  },
  overrides: [
    ...layerRules,
    {
      files: ['src/main/contracts/**/*.ts'],
      excludeFiles: ['**/*.test.ts'],
      rules: {
        'no-restricted-imports': [
          'error',
          {
            patterns: [
              {
                group: ['#main/**', '#renderer/**', '../*/**'],
                message: 'Contracts hold types and handles only; shared types stand in src/shared/.',
                allowTypeImports: true,
              },
            ],
          },
        ],
      },
    },
    {
      files: ['src/shared/**/*.ts', 'src/bridge/**/*.ts'],
      excludeFiles: ['**/*.test.ts'],
      rules: {
        'no-restricted-imports': [
          'error',
          {
            patterns: [
              {
                group: ['#main/**', '#renderer/**', 'node:*', 'react'],
                message: 'Shared code knows neither Node nor the page.',
              },
            ],
          },
        ],
      },
    },
    {
      files: ['src/main/**/*.ts'],
      // Parts of the browser's host run in the pages that it reads.
      excludeFiles: ['**/*.test.ts', '**/*.fixture.ts', 'src/main/workers/browser-host/**'],
      rules: {
        'no-restricted-globals': notHere(['window', 'document', 'localStorage'], 'The main process'),
      },
    },
    {
      files: ['src/renderer/**/*.{ts,tsx}'],
      excludeFiles: ['**/*.test.ts', '**/*.test.tsx', '**/testing/**'],
      rules: { 'no-restricted-globals': notHere(['process', 'Buffer', 'setImmediate'], 'The window') },
    },
    {
      files: ['src/**/*.{ts,tsx}'],
      excludeFiles: ['**/*.test.ts', '**/*.test.tsx', '**/*.fixture.ts'],
      rules: { 'max-lines': ['error', 400] },
    },
    {
      files: ['src/renderer/**/*.{ts,tsx}'],
      rules: {
        'react/rules-of-hooks': 'error',
        'react/exhaustive-deps': 'error',
        'no-restricted-imports': ['error', { patterns: [mainFromWindow] }],
      },
    },
    ...windowLayerRules,
    {
      files: ['scripts/**', 'bench/**', 'tests/support/**', 'src/account-service/main.ts'],
      rules: { 'no-console': 'off' },
    },
    {
      files: ['**/*.test.ts', '**/*.test.tsx', 'tests/**', 'bench/**'],
      rules: { 'typescript/no-non-null-assertion': 'off' },
    },
  ],
});
