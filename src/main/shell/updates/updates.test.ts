/*
 * Takes the updater through its whole course against a feed started in the test, and then tries
 * single steps on their own: reading the manifest, downloading, preparing a version and comparing
 * versions. The launch tests call initAutoUpdater, follow it through appUpdates.updateState and
 * end it with the stop function it returns. What a launch leaves in the user data folder is what
 * the next one continues from. A downloaded version can be started only after stop has been
 * awaited, so the order of launch, wait and stop matters.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { appUpdates } from '#main/contracts/updates.ts';
import { runQuitCleanup } from '../quit.ts';
import { initAutoUpdater } from './autoUpdater.ts';
import { downloadPackage } from './downloadPackage.ts';
import { findNewerStartScript, isNewer, START_AGAIN } from './installedVersions.js';
import { prepareVersion } from './prepareVersion.ts';
import { readManifest } from './readManifest.ts';
import { packApplication, startFeed, temporaryFolder, writeApplication } from './updateFeed.fixture.ts';

// Vitest moves this above the imports, so the updater gets the mock too and a test can decide when
// the cleanup ends.
vi.mock('../quit.ts', () => ({ runQuitCleanup: vi.fn(), limitQuitting: vi.fn() }));

const { signal } = new AbortController();
/**
 * The expectation is tried again until it holds, for ten seconds at the longest.
 */
const downloaded = () => vi.waitFor(() => expect(appUpdates.updateState.downloaded).toBe(true), 10_000);

it('downloads a version over several launches and installs it when Tavrin ends', async () => {
  const feed = await startFeed('1.10.0');
  const userDataDir = temporaryFolder();
  // A call stands for one more start of the same installation: the data folder stays the same, so
  // a partial download survives.
  const launch = () => initAutoUpdater({ env: feed.env, userDataDir, appVersion: '1.9.0' });

  feed.stallsAfter = 1000;
  let stop = launch();
  const downloads = join(userDataDir, 'updates/downloads');
  await vi.waitFor(() => {
    // While the folder is missing or empty these lines throw, which waitFor takes as "not yet".
    const [download] = readdirSync(downloads);
    expect(statSync(join(downloads, download!)).size).toBe(1000);
  });
  expect(appUpdates.installAndRestart()).toEqual({ ok: false, message: 'No update is ready to install.' });
  await stop();

  feed.stallsAfter = Infinity;
  stop = launch();
  await downloaded();
  // Bytes 0 to 999 are on disk from the first launch, so the request must begin at 1000.
  expect(feed.requests.at(-1)).toBe('/tavrin-1.10.0.tar.gz bytes=1000-');
  expect(appUpdates.updateState).toEqual({ available: true, downloaded: true, version: '1.10.0' });
  const application = writeApplication(temporaryFolder(), '1.9.0');
  // Downloaded is not yet installed: the lookup finds the version only after the stop below.
  expect(findNewerStartScript(application, userDataDir)).toBeNull();
  await stop();

  const script = findNewerStartScript(application, userDataDir);
  expect(await import(script!)).toMatchObject({ started: '1.10.0' });
  expect(existsSync(join(script!, '../../window and main'))).toBe(true);
  // Asked from within 1.10.0 itself, the lookup must find nothing, or a start would lead to itself
  // again.
  expect(findNewerStartScript(join(script!, '../..'), userDataDir)).toBeNull();
});

it('starts again once everything has stopped', async () => {
  const feed = await startFeed('2.0.0');
  const stop = initAutoUpdater({ env: feed.env, userDataDir: temporaryFolder(), appVersion: '1.0.0' });
  onTestFinished(stop);
  await downloaded();
  // Without the mock, the call would reach the process that runs the tests.
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  const cleanup = Promise.withResolvers<void>();
  vi.mocked(runQuitCleanup).mockReturnValue(cleanup.promise);
  expect(appUpdates.installAndRestart()).toEqual({ ok: true });
  // The answer comes at once, but the exit has to wait for the cleanup, which is still pending
  // here.
  expect(exit).not.toHaveBeenCalled();
  cleanup.resolve();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(START_AGAIN));
});

it.each([
  ['no feed', () => ({ TAVRIN_UPDATE_FEED: '' })],
  ['no key', () => ({ TAVRIN_UPDATE_KEY: '' })],
  ['a feed that others could change on its way', () => ({ TAVRIN_UPDATE_FEED: 'http://updates.invalid' })],
  ['a development server', () => ({ TAVRIN_DEV_SERVER_URL: 'http://127.0.0.1:1' })],
])('asks nobody with %s', async (_case, change) => {
  // This feed has a newer version to offer, so only the changed variable can keep the updater
  // quiet.
  const feed = await startFeed('2.0.0', Buffer.from('package'));
  const asked = vi.spyOn(globalThis, 'fetch');
  await initAutoUpdater({
    env: { ...feed.env, ...change() },
    userDataDir: temporaryFolder(),
    appVersion: '1.0.0',
  })();
  expect(asked).not.toHaveBeenCalled();
});

it('takes a manifest only as the publisher signed it', async () => {
  const feed = await startFeed('2.0.0', Buffer.from('package'));
  const genuine = feed.manifest;
  expect(await readManifest(feed.source, signal)).toEqual(genuine);
  const other = await startFeed('2.0.0', Buffer.from('package'));
  // The first two change a field under a genuine signature; the third is intact but comes from a
  // feed with another key.
  for (const manifest of [
    { ...genuine, version: '3.0.0' },
    { ...genuine, sha512: 'a'.repeat(128) },
    other.manifest,
  ]) {
    feed.manifest = manifest;
    await expect(readManifest(feed.source, signal)).rejects.toThrow('not signed with the configured key');
  }
});

// "PACKAGE" has the same 7 bytes in length as "package", so only the hash tells them apart; the
// others differ in length, with 16 and 4.
it.each([
  ['another package', Buffer.from('PACKAGE')],
  ['more than was announced', Buffer.from('package and more')],
  ['less than was announced', Buffer.from('pack')],
])('refuses %s', async (_case, content) => {
  const feed = await startFeed('2.0.0', Buffer.from('package'));
  const folder = temporaryFolder();
  const download = () => downloadPackage(feed.manifest, { feedUrl: feed.source.url, folder, signal });
  const genuine = feed.content;
  feed.content = content;
  await expect(download()).rejects.toThrow(/larger than announced|not the one that was announced/);
  // The folder is the same as before, so this also shows that a refused download leaves nothing
  // that spoils the next.
  feed.content = genuine;
  expect(readFileSync(await download(), 'utf8')).toBe('package');
});

it('refuses a package that holds another version than announced', async () => {
  const folder = temporaryFolder();
  const archive = join(folder, 'package.tar.gz');
  writeFileSync(archive, packApplication('1.0.0'));
  const ready = join(folder, 'ready', '2.0.0');
  await expect(prepareVersion(archive, { version: '2.0.0', folder: ready, signal })).rejects.toThrow(
    'does not hold version 2.0.0',
  );
  // A folder left under the version's name would make isPrepared take it for ready.
  expect(readdirSync(join(folder, 'ready'))).toEqual([]);
});

// Parts compare as numbers: 10 is above 9, though as text "1.10.0" sorts before "1.9.9". A version
// with a suffix does not count as newer.
it.each([
  ['1.10.0', '1.9.9', true],
  ['1.9.9', '1.10.0', false],
  ['1.0.0', '1.0.0', false],
  ['2.0.0-beta', '1.0.0', false],
])('%s is newer than %s: %j', (version, other, newer) => {
  expect(isNewer(version, other)).toBe(newer);
});
