/*
 * Starts the real browser on a throwaway profile and checks what it stores, which hosts it reaches
 * and what a framed page can send. Each test gets a fresh `folder`, which the helpers share, so
 * profile files must be written after `beforeEach` has run. `visit` carries the browser tests: it
 * loads the addresses, types into the app page, runs a script and stops the browser before its
 * caller looks at files or recorded traffic.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { APP_ORIGIN } from '#shared/frameUrls.ts';
import { startAppWindows, type AppWindowsOptions } from './index.ts';
import { prepareProfile } from './prepareProfile.ts';
import { puppeteerPage } from './testing.ts';

const browserPath = process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium';
let folder: string;
const inProfile = (name: string) => join(folder, 'Default', name);
const readSettings = (): unknown => JSON.parse(readFileSync(inProfile('Preferences'), 'utf8'));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-quiet-'));
  mkdirSync(join(folder, 'Default'));
});
afterEach(() => {
  // Otherwise the next test's browser would start with a proxy address whose server is gone.
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Opens a window, tells which of the addresses its page can reach, and ends the browser. */
async function visit(
  urls: string[],
  options: Partial<AppWindowsOptions> = {},
  script = '',
): Promise<boolean[]> {
  const windows = startAppWindows({ browserPath, profileDir: folder, headless: true, ...options });
  try {
    windows.handleScheme('app', () => ({ headers: { 'Content-Type': 'text/html' }, body: '<input>' }));
    const window = await windows.create({
      width: 900,
      height: 600,
      minWidth: 900,
      minHeight: 600,
      title: 'Tavrin',
      bridge: { values: {} },
      allowNavigation: () => true,
      openElsewhere: () => {},
    });
    const reached = [];
    // One window shows one address at a time, so the loads run in turn; a rejected load becomes
    // `false` instead of ending the visit.
    for (const url of urls)
      reached.push(
        await window.load(url).then(
          () => true,
          () => false,
        ),
      );
    // The input exists only in the app's page, which the last address has replaced.
    await window.load(`${APP_ORIGIN}/`);
    const page = await puppeteerPage(window);
    await page.type('input', 'A word to chekc');
    // A promise that the script yields is awaited here, so a script can keep the browser open
    // until it is done.
    await page.evaluate(script);
    return reached;
  } finally {
    await windows.stop();
  }
}

const PLACED = { browser: { app_window_placement: { _Tavrin: { left: 50, maximized: true } } } };

// Damaged JSON counts as empty settings, so nothing of it can be kept; in the first case `other`
// survives because only its sibling keys are set.
test.each([
  ['in use', '{"credentials_enable_service":true,"autofill":{"other":1}}', { autofill: { other: 1 } }],
  ['placed by its owner', JSON.stringify(PLACED), PLACED],
  ['damaged', '{"autofill":', {}],
])('a profile that is %s loses what was typed and offers nothing any more', (_, settings, kept) => {
  writeFileSync(inProfile('Preferences'), settings);
  // Names are matched by their beginning: the journal and `Login Data For Account` go with `Login
  // Data`, while `Local Storage` matches nothing and stays.
  const files = ['Login Data', 'Login Data-journal', 'Login Data For Account', 'Web Data', 'Local Storage'];
  for (const name of files) writeFileSync(inProfile(name), 'sk-secret');
  prepareProfile(folder);
  expect(files.filter((name) => existsSync(inProfile(name)))).toEqual(['Local Storage']);
  expect(readSettings()).toMatchObject(kept);
  expect(readSettings()).toMatchObject({
    credentials_enable_service: false,
    autofill: { profile_enabled: false },
  });
});

test('the browser keeps the settings, so that later starts have nothing to do', async () => {
  await visit([]);
  const written = readFileSync(inProfile('Preferences'), 'utf8');
  expect(readSettings()).toMatchObject({ credentials_enable_service: false });
  // Had the browser dropped or changed one setting, this call would write the file anew and the
  // texts would differ.
  prepareProfile(folder);
  expect(readFileSync(inProfile('Preferences'), 'utf8')).toBe(written);
});

test('only this computer and the hosts named are reached, whatever proxy the system has', async () => {
  const asked = new Set<string | undefined>();
  // The server is both site and proxy: plain requests are noted by their host header, tunnels by
  // the address they ask for.
  const server = createServer((request, response) => {
    asked.add(request.headers.host);
    response.end('here');
  }).on('connect', (request, socket) => {
    asked.add(request.url);
    socket.destroy();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  vi.stubEnv('all_proxy', `http://127.0.0.1:${port}`);
  // Every name below localhost leads to this computer, unless the browser refuses to look it up.
  const hosts = ['127.0.0.1', 'named.localhost', 'other.localhost', 'example.test'].map(
    (host) => `${host}:${port}`,
  );
  const reached = await visit(
    hosts.map((host) => `http://${host}/`),
    { reachableHosts: ['named.localhost'] },
  );
  server.close();
  expect(reached).toEqual([true, true, false, false]);
  expect([...asked]).toEqual(hosts.slice(0, 2));
});

test("a previewed page's script cannot send by way of WebRTC, which no content policy governs", async () => {
  const listener = createSocket('udp4').bind(0, '127.0.0.1');
  onTestFinished(() => void listener.close());
  await once(listener, 'listening');
  // The data channel gives the connection something to gather candidates for, and the null
  // candidate that ends the gathering triggers `tried`.
  const stranger = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'">
    <script>
      const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${listener.address().port}' }] });
      peer.onicecandidate = ({ candidate }) => candidate || parent.postMessage('tried', '*');
      peer.createDataChannel('');
      peer.setLocalDescription();
    </script>`;
  const heard = vi.fn<() => void>();
  listener.on('message', heard);
  await visit(
    [],
    {},
    `new Promise((resolve) => {
    addEventListener('message', ({ data }) => data === 'tried' && resolve());
    const frame = { sandbox: 'allow-scripts', srcdoc: ${JSON.stringify(stranger)} };
    document.body.append(Object.assign(document.createElement('iframe'), frame));
  })`,
  );
  // Silence counts only because `visit` has waited for `tried`, by which time the gathering was
  // over.
  expect(heard).not.toHaveBeenCalled();
});
