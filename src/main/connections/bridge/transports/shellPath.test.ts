/*
 * Runs the real PATH lookup against a small shell script in a temporary folder, which also serves
 * as the user data folder and so holds the cache file. Each test first prepares the shell or the
 * cache and then imports the module, because the lookup keeps its first answer for as long as the
 * module lives.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let folder: string;
let cacheFile: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-shell-path-'));
  cacheFile = join(folder, 'shell-path.json');
  vi.stubEnv('TAVRIN_USER_DATA', folder);
  // Drops the answer remembered in module variables; without this, a test would get the PATH of
  // the one before.
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** A login shell that sets its own PATH, as the owner's start-up files do. */
function useShell(path: string, { before = 'echo welcome', after = 'echo bye' } = {}): string {
  // The script refuses any call whose first argument is not `-ilc`, then runs the probe's own
  // command with the given PATH, between lines of chatter.
  const shell = join(folder, 'shell');
  writeFileSync(
    shell,
    `#!/bin/sh\ntest "$1" = -ilc || exit 1\n${before}\nPATH='${path}' /bin/sh -c "$2"\n${after}\n`,
  );
  // A newly written file is not executable, and the probe starts it directly.
  chmodSync(shell, 0o755);
  vi.stubEnv('SHELL', shell);
  return shell;
}

const load = () => import('./shellPath.ts');
const cached = () => JSON.parse(readFileSync(cacheFile, 'utf8')) as Record<string, string>;

test.skipIf(process.platform === 'win32')(
  'the PATH is read out of a talkative shell that does not end, and kept',
  async () => {
    // The `sleep 60` holds the output open, so the test passes only if the answer is taken at the
    // closing marker.
    const shell = useShell('/opt/own/bin:/bin', { after: 'sleep 60' });
    const { resolveShellPath, resolvedShellPath } = await load();
    expect(await resolveShellPath()).toBe('/opt/own/bin:/bin');
    expect(resolvedShellPath()).toBe('/opt/own/bin:/bin');
    expect(cached()).toMatchObject({ shell, platform: process.platform, path: '/opt/own/bin:/bin' });

    const { buildStdioEnv } = await import('./stdioEnv.ts');
    vi.stubEnv('OPENAI_API_KEY', 'k');
    expect(buildStdioEnv({ EXTRA: '1' })).toMatchObject({ PATH: '/opt/own/bin:/bin', EXTRA: '1' });
    expect(Object.keys(buildStdioEnv())).not.toContain('OPENAI_API_KEY');
    expect(Object.keys(buildStdioEnv())).not.toContain('TAVRIN_USER_DATA');
  },
);

test.skipIf(process.platform === 'win32')(
  'a cached PATH answers at once; a drifted one counts from the next start',
  async () => {
    const shell = useShell('/new');
    writeFileSync(cacheFile, JSON.stringify({ shell, platform: process.platform, path: '/old' }));
    const { resolveShellPath } = await load();
    expect(await resolveShellPath()).toBe('/old');
    // The new probe runs in the background after the cached answer is given, so the file has to be
    // polled.
    await vi.waitFor(() => expect(cached().path).toBe('/new'));
    // The file now says `/new`, but this launch keeps the value it began with.
    expect(await resolveShellPath()).toBe('/old');
  },
);

test.skipIf(process.platform === 'win32').each([
  ['of another shell', { shell: '/bin/other', platform: process.platform, path: '/wrong' }],
  ['of another system', { platform: 'beos', path: '/wrong' }],
  ['without a path', { platform: process.platform, path: '' }],
])('a cache %s is passed over', async (_name, record) => {
  const shell = useShell('/right');
  // `record` is spread last, so the first case overrides the matching shell, while the other two
  // keep it and fail on their own field alone.
  writeFileSync(cacheFile, JSON.stringify({ shell, ...record }));
  const { resolveShellPath } = await load();
  expect(await resolveShellPath()).toBe('/right');
});

test('a shell that does not answer gives null, and is not asked again', async () => {
  vi.stubEnv('SHELL', join(folder, 'missing'));
  const { resolveShellPath } = await load();
  expect(await resolveShellPath()).toBeNull();
  // A working shell now exists, yet the remembered null stays.
  useShell('/late');
  expect(await resolveShellPath()).toBeNull();
});
