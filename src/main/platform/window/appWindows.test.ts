/*
 * Drives real browser windows through startAppWindows and looks at them from both ends: from the
 * main process by messages and events, and from inside the page through puppeteer. Most tests
 * share one browser, window and page and run in order, which is why several remove their handlers
 * or return to the app's origin when done. The crash test puts a new page into the shared
 * variable, and the test after it closes the shared window, so the ones that follow start browsers
 * of their own.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ElementHandle, KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { bridgeChannels, type DesktopApi } from '#bridge/index.ts';
import {
  desktop,
  type AppWindow,
  type Desktop,
  type PageMessage,
  type WindowOptions,
} from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { APP_ORIGIN, frameUrl } from '#shared/frameUrls.ts';
import { PROCEDURE_CHANNEL, type ProcedureLink } from '#shared/procedureChannel.ts';
import { startAppWindows, type RunningAppWindows } from './index.ts';
import { openAppWindow } from './openAppWindow.ts';
import { puppeteerPage } from './testing.ts';
import { startWindowBrowser } from './windowBrowser.ts';

/**
 * Globals of the page, declared for the types alone. They can be used inside functions given to
 * page.evaluate, which run in the browser and see no variables of this process.
 */
declare const procedureLink: ProcedureLink;
declare const desktopApi: DesktopApi;

const browserPath = process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium';
const elsewhere: string[] = [];
const options: WindowOptions = {
  width: 1000,
  height: 700,
  minWidth: 900,
  minHeight: 600,
  title: 'Tavrin',
  bridge: { values: { platform: 'linux', onboardingV2: true } },
  // The slash at the end keeps out hosts that merely begin like the app's own. Blob addresses and
  // about:blank fail this check too.
  allowNavigation: (url) => url.startsWith(`${APP_ORIGIN}/`),
  openElsewhere: (url) => elsewhere.push(url),
};

let folder: string;
let windows: RunningAppWindows;
let window: AppWindow;
let page: Page;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tavrin-window-'));
  windows = startAppWindows({
    browserPath,
    profileDir: join(folder, 'profile'),
    headless: true,
  });
  // The untouched iframe tells which names a window has anyway; what is left was there before the
  // page's first script. atStart finds itself because a var is declared before its script runs,
  // and the isNaN check drops "0", the index under which the window lists the iframe.
  windows.handleScheme('app', () =>
    html(`<title>Tavrin</title><script>
      const bare = document.documentElement.appendChild(document.createElement('iframe'));
      const usual = new Set(Object.getOwnPropertyNames(bare.contentWindow));
      var atStart = Object.getOwnPropertyNames(window).filter((name) => !usual.has(name) && isNaN(name));
      bare.remove();
    </script><input type="file">`),
  );
  window = await windows.create(options);
  await window.load(`${APP_ORIGIN}/`);
  page = await puppeteerPage(window);
});

afterAll(async () => {
  await windows.stop();
  await rm(folder, { recursive: true, force: true });
});

const html = (body: string) => ({ headers: { 'Content-Type': 'text/html; charset=utf-8' }, body });

/** Answers every message with itself until the returned function is called. */
const echo = () =>
  windows.onMessage(PROCEDURE_CHANNEL, ({ sender, senderFrame, payload }) =>
    sender.send(PROCEDURE_CHANNEL, payload, senderFrame ?? undefined),
  );

test('the page finds two frozen objects before its first script, and a frame finds neither', async () => {
  expect(await page.evaluate('atStart')).toEqual(['procedureLink', 'desktopApi', 'atStart']);
  const state = await page.evaluate(() => ({
    frozen: Object.isFrozen(procedureLink) && Object.isFrozen(desktopApi),
    values: [desktopApi.platform, desktopApi.onboardingV2],
    members: [...Object.keys(procedureLink), ...Object.keys(desktopApi)],
  }));
  // Arrays are compared in order, so a new member of the bridge has to be added here at the place
  // where the bridge defines it.
  expect(state).toEqual({
    frozen: true,
    values: ['linux', true],
    members: [
      'sendMessage',
      'onMessage',
      'platform',
      'onboardingV2',
      'getPathForFile',
      'sendTitleBarOverlay',
      'showNotification',
      'onConnectionsNeedsReauth',
    ],
  });
});

test('a window counts as drawn once its page shows something, not when that has loaded', async () => {
  // Needs its own profile: the shared one is in use by the running browser, and a second start
  // there is rejected.
  const others = startAppWindows({ browserPath, profileDir: join(folder, 'other'), headless: true });
  onTestFinished(() => others.stop());
  others.handleScheme('app', () => html('<title>Tavrin</title>'));
  const empty = await others.create(options);
  const onDrawn = vi.fn<() => void>();
  empty.onDrawn(onDrawn);
  await empty.load(`${APP_ORIGIN}/`);
  const emptyPage = await puppeteerPage(empty);
  // The second callback comes a frame after the first, so the page has had its chance to draw
  // before the mock is checked. Without this wait the check could pass just by being early.
  await emptyPage.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  expect(onDrawn).not.toHaveBeenCalled();
  await emptyPage.evaluate(() => document.body.append('Home'));
  await vi.waitFor(() => expect(onDrawn).toHaveBeenCalledOnce());
});

test('thousands of messages come back whole and in order', async () => {
  const stop = echo();
  const texts = await page.evaluate(async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const got: unknown[] = [];
    procedureLink.onMessage((message) => {
      got.push(message);
      // 5,000 numbers and the object sent after them.
      if (got.length === 5_001) resolve();
    });
    const send = procedureLink.sendMessage as (message: unknown) => void;
    for (let n = 0; n < 5_000; n++) {
      // Pauses for a microtask before each hundred, so the messages leave in 50 bursts instead of
      // one unbroken run.
      if (n % 100 === 0) await Promise.resolve();
      send(n);
    }
    // Characters that would end or change a string if the message were pasted into script source
    // without escaping. toEqual treats an undefined member like a missing one, so `gone` may be
    // dropped on the way.
    send({ text: '`${1}` \\` "ä" \u2028 \r\n \\u0060 😀', gone: undefined });
    await promise;
    return got;
  });
  stop();
  expect(texts.slice(0, -1)).toEqual(Array.from({ length: 5_000 }, (_, n) => n));
  expect(texts.at(-1)).toEqual({ text: '`${1}` \\` "ä" \u2028 \r\n \\u0060 😀' });
});

test('what the browser could not take is refused, and the window goes on', async () => {
  const { contents } = window;
  // 13 characters, 8,000,000 times: 104 million. The refusal has to be thrown by send itself, and
  // reading the title afterwards shows that the connection to the browser has survived.
  const send = () => contents.send(PROCEDURE_CHANNEL, 'a long table '.repeat(8_000_000));
  expect(send).toThrow('too large for the window');
  expect(await page.evaluate(() => document.title)).toBe('Tavrin');
});

test('an event reaches each listener until that one is removed', async () => {
  const calls = await page.evaluate(() => {
    const calls: string[] = [];
    // Adding an array to a string joins it with commas, so 'a' and ['1', '2'] become 'a1,2'.
    const listen = (name: string) => desktopApi.onConnectionsNeedsReauth((ids) => calls.push(name + ids));
    const removeFirst = listen('a');
    // Stands between the two others, so that 'b' being called shows that one failing listener does
    // not stop those after it.
    desktopApi.onConnectionsNeedsReauth(() => {
      throw new Error('A listener that fails');
    });
    listen('b');
    // Made global for the scripts below, which are given as strings and look the names up on the
    // window. What returns to the test is a copy taken now, while the array is still empty.
    return Object.assign(globalThis, { calls, removeFirst }).calls;
  });
  expect(calls).toEqual([]);
  const { contents } = window;
  contents.send(bridgeChannels.connectionsNeedReauth, ['1', '2']);
  await page.waitForFunction('calls.length === 2');
  // The second call must do nothing; if it took away another listener, 'b3' would be missing.
  await page.evaluate('removeFirst(), removeFirst()');
  contents.send(bridgeChannels.connectionsNeedReauth, ['3']);
  await page.waitForFunction('calls.length === 3');
  expect(await page.evaluate('calls')).toEqual(['a1,2', 'b1,2', 'b3']);
});

test('the page colours its title bar and shows notifications that lead back to it', async () => {
  const showNotification = vi.fn<Desktop['showNotification']>();
  const takeBack = provide<Partial<Desktop>>(desktop, { showNotification });
  await page.evaluate(() => {
    desktopApi.showNotification('Run finished', 'The report is ready');
    desktopApi.sendTitleBarOverlay('dark');
  });
  // The colour was asked for after the notification, so with messages handled in order the mock
  // has been called by the time takeBack() restores the service.
  await page.waitForSelector('meta[name=theme-color][content="#111815"]');
  takeBack();
  expect(showNotification.mock.calls).toEqual([
    [{ title: 'Run finished', body: 'The report is ready', onClick: expect.any(Function) as () => void }],
  ]);
});

test('an answer to a document that went away does not reach the next one', async () => {
  const asked = Promise.withResolvers<PageMessage>();
  const stop = windows.onMessage(PROCEDURE_CHANNEL, asked.resolve);
  const navigations: boolean[] = [];
  const stopNavigations = window.contents.onNavigationStart((it) => navigations.push(it.isSameDocument));
  await page.evaluate(() => (procedureLink.sendMessage as (message: unknown) => void)('question'));
  const { senderFrame, sender } = await asked.promise;
  // Compared by identity: until the document changes, both are the same object.
  expect(senderFrame).toBe(sender.mainFrame);

  // pushState stays in the same document and reload makes a new one, hence true and then false
  // below.
  await page.evaluate(() => history.pushState(null, '', '/rooms'));
  await page.reload();
  stopNavigations();
  stop();
  expect(navigations).toEqual([true, false]);
  // The routing id is the same after the reload, so it cannot tell an old document from the new
  // one. That is why the answer below is sent with the frame object kept from the question.
  expect(sender.mainFrame).toMatchObject({ routingId: senderFrame!.routingId, url: `${APP_ORIGIN}/rooms` });
  await page.evaluate(() => procedureLink.onMessage((m) => Object.assign(globalThis, { heard: m })));
  // The first message names the frame of the document that is gone and is dropped; the second
  // names none and goes to the page shown now.
  sender.send(PROCEDURE_CHANNEL, 'late', senderFrame!);
  sender.send(PROCEDURE_CHANNEL, 'current');
  await page.waitForFunction('globalThis.heard');
  expect(await page.evaluate('heard')).toBe('current');
});

test.each([
  ['a blob', 'top.location = URL.createObjectURL(new Blob([evil], { type: "text/html" }))'],
  ['an empty document', 'top.location = "about:blank"'],
])('%s that a frame puts in place of the page is not heard, and the page comes back', async (_, script) => {
  const heard: unknown[] = [];
  const stop = windows.onMessage(PROCEDURE_CHANNEL, ({ payload }) => heard.push(payload));
  const navigations: string[] = [];
  const stopNavigations = window.contents.onNavigationStart(({ frame }) => navigations.push(frame.url));
  await page.evaluate((attack) => {
    // The backslash keeps the inner closing tag from ending the frame's own script; JavaScript
    // reads it as a plain slash once the string is parsed.
    const evil = '<script>procedureLink.sendMessage("evil")<\\/script>';
    const frame = document.createElement('iframe');
    // Without allow-same-origin the frame has an opaque origin, so the address of its blob does
    // not contain the app's. allow-top-navigation is what lets it replace the page at all.
    frame.setAttribute('sandbox', 'allow-scripts allow-top-navigation');
    frame.srcdoc = `<script>const evil = '${evil}'; ${attack}</script>`;
    document.body.append(frame);
  }, script);
  // Two navigations are expected: to the frame's document, then back to the app without any help
  // from the test.
  await vi.waitFor(
    () => expect(navigations).toEqual([expect.not.stringContaining(APP_ORIGIN), `${APP_ORIGIN}/`]),
    10_000,
  );
  stopNavigations();
  // The page that came back is a new document, so its bridge has to be there before it can send.
  await page.waitForFunction('globalThis.procedureLink && document.readyState === "complete"');
  await page.evaluate(() => (procedureLink.sendMessage as (message: unknown) => void)('good'));
  // 'evil' would have been sent before 'good', so a list of just 'good' shows that it was not
  // passed on.
  await vi.waitFor(() => expect(heard).toEqual(['good']), 10_000);
  stop();
});

test.each([
  ['a navigation', 'location.href = "https://example.com/1"', 'https://example.com/1'],
  ['a new window', 'open("https://example.com/2")', 'https://example.com/2'],
  ['a link to a new window', 'click("https://example.com/3", "_blank")', 'https://example.com/3'],
  ['a link to another program', 'click("mailto:a@example.com", "")', 'mailto:a@example.com'],
  ['a form for a new window', 'submit("https://example.com/5")', 'https://example.com/5?'],
])('%s is refused and handed on', async (_name, script, url) => {
  // The list is shared by the cases, and each expects its own address alone.
  elsewhere.length = 0;
  // The braces keep the helpers local to one run; as top-level constants they would clash when the
  // next case runs in the same document. A GET form without fields adds an empty query, hence the
  // question mark in the last expected address.
  await page.evaluate(`{
    const add = (name, values) => document.body.appendChild(Object.assign(document.createElement(name), values));
    const click = (href, target) => add('a', { href, target }).click();
    const submit = (action) => add('form', { action, target: '_blank' }).requestSubmit();
    void (${script});
  }`);
  await vi.waitFor(() => expect(elsewhere).toEqual([url]));
  // The browser must not be left with an extra page by the refused attempts.
  await vi.waitFor(async () => expect(await page.browser().pages()).toHaveLength(1));
  expect(page.url()).toContain(APP_ORIGIN);
});

test.each([
  ...['F12', 'F5', 'F7', 'Shift+Escape', 'Control+s', 'Control+p', 'Control+w', 'Control+Shift+I'].map(
    (keys) => [keys, true] as const,
  ),
  ...['s', 'Escape', 'Control+a', 'Control+z', 'Control+Shift+Z', 'Control+Backspace', 'Control+Alt+q'].map(
    (keys) => [keys, false] as const,
  ),
])('%s reaches the page untouched, and is kept from the browser: %s', async (keys, isKept) => {
  // The second round has the page stop the event on its way up, and the browser's shortcut must be
  // held back even then.
  for (const stops of [false, true]) {
    // Returns a handle, since the event has to stay in the page to be looked at again later.
    const heard = await page.evaluateHandle((isStopped) => {
      const field = document.body.appendChild(document.createElement('textarea'));
      const last: { event?: Event; wasRefused?: boolean } = {};
      field.addEventListener('keydown', (event) => {
        // Notes whether the key was already refused when the field hears it. It must not be, or
        // the page would take the key for handled; the final state is read after the event is
        // over.
        Object.assign(last, { event, wasRefused: event.defaultPrevented });
        if (isStopped) event.stopPropagation();
      });
      field.focus();
      return last;
    }, stops);
    const names = keys.split('+') as KeyInput[];
    // Pressed in order and released afterwards, so the modifiers are still down when the last key
    // arrives.
    for (const name of names) await page.keyboard.down(name);
    for (const name of names) await page.keyboard.up(name);
    const state = await heard.evaluate(({ event, wasRefused }) => [wasRefused, event?.defaultPrevented]);
    expect(state).toEqual([false, isKept]);
  }
});

test('a link of the page has no address to show while it is pointed at or has the focus, and still works', async () => {
  await window.load(`${APP_ORIGIN}/`);
  await page.evaluate(() => {
    document.body.innerHTML =
      '<a href="#one">One</a> <a href="#two">Two</a> <a href="https://example.com/">Out</a>';
  });
  const addresses = () => page.$$eval('a', (links) => links.map((link) => link.getAttribute('href')));
  await page.keyboard.press('Tab');
  await page.hover('a:nth-of-type(2)');
  // The first link has the focus and the second is under the pointer, so both have lost their
  // address, while the one that leads out of the app keeps its own.
  expect(await addresses()).toEqual([null, null, 'https://example.com/']);
  await page.keyboard.press('Enter');
  await page.waitForFunction('location.hash === "#one"');
  // An anchor without href is no link to assistive technology by itself, so finding it by this
  // role shows that the role is kept while the address is away.
  await page.click('::-p-aria(Two[role="link"])');
  await page.waitForFunction('location.hash === "#two"');
  await page.hover('a:nth-of-type(3)');
  await page.focus('a:nth-of-type(3)');
  // With pointer and focus moved on, the first two have their addresses back.
  expect(await addresses()).toEqual(['#one', '#two', 'https://example.com/']);
});

test('schemes of our own are answered for images, frames and reads', async () => {
  const asked: string[] = [];
  const dot = Buffer.from('R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==', 'base64');
  const removers = [
    windows.handleScheme('tavrin-attachment', (url) => {
      asked.push(url);
      return { headers: { 'Content-Type': 'image/gif' }, body: dot };
    }),
    windows.handleScheme('tavrin-preview', (url) => {
      asked.push(url);
      return html(
        '<script>parent.postMessage([typeof procedureLink, typeof tavrinPost].join(), "*")</script>',
      );
    }),
    windows.handleScheme('tavrin-file', (url) => {
      // The page gets a plain 500 for this, without the text of the error.
      if (url.endsWith('broken')) throw new Error('broken');
      return { body: `${url} ä` };
    }),
  ];
  const load = (frame: string) =>
    page.evaluate(async (src) => {
      const image = Object.assign(new Image(), { src: 'tavrin-attachment://id%201/key' });
      // Listens before the frame is attached, so its message cannot be missed.
      const heard = new Promise((resolve) => addEventListener('message', (e) => resolve(e.data)));
      document.body.append(image, Object.assign(document.createElement('iframe'), { src }));
      // Rejects if the answer did not arrive as an image that can be drawn.
      await image.decode();
      return heard;
    }, frame);
  expect(await load(frameUrl('tavrin-preview://preview/token'))).toBe('undefined,undefined');
  // Sorted because image and frame may ask in either order. The handlers get the address as it was
  // before frameUrl, with its escapes untouched: %20 stays %20.
  expect(asked.toSorted()).toEqual(['tavrin-attachment://id%201/key', 'tavrin-preview://preview/token']);

  const read = (url: string) =>
    page.evaluate(async (address) => {
      const response = await fetch(address);
      return [response.status, await response.text()];
    }, url);
  const file = 'tavrin-file:///files/a%20%C3%A4.txt';
  expect(await read(frameUrl(file))).toEqual([200, `${file} ä`]);
  expect(await read(frameUrl('tavrin-file:///broken'))).toEqual([500, 'Internal Server Error']);
  for (const remove of removers) remove();
  // With the handler removed, the same address is no longer found.
  expect(await read(frameUrl(file))).toEqual([404, 'Not Found']);
});

test('the header hook sees what the network answers as well as our own responses', async () => {
  // Port 0 below lets the system choose a free one.
  const server = createServer((_request, response) => response.end('<title>Network</title>'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  windows.setResponseHeaders((url) => ({ 'X-Seen': url }));
  // The path is relative, so the request goes to whichever origin the window shows at the time.
  const seen = () => page.evaluate(async () => (await fetch('/x')).headers.get('X-Seen'));
  expect(await seen()).toBe(`${APP_ORIGIN}/x`);
  // allowNavigation would refuse this address, but it does not hold back a load that the main
  // process asks for.
  await window.load(`${origin}/`);
  expect(await seen()).toBe(`${origin}/x`);
  expect(await page.evaluate(() => typeof procedureLink)).toBe('object');
  // Later tests use the same window, so the hook and the page are put back.
  windows.setResponseHeaders(() => ({}));
  await window.load(`${APP_ORIGIN}/`);
  server.close();
});

test('a file of the page has its path, unless the page made it', async () => {
  const path = join(folder, 'invoice ä.txt');
  await writeFile(path, 'x');
  const input = await page.$('input[type=file]');
  await (input as ElementHandle<HTMLInputElement>).uploadFile(path);
  const paths = await page.evaluate(() => {
    const [file] = document.querySelector('input')!.files!;
    // Handed to map without its object, so the function must work without `this` and ignore the
    // index and array that map adds.
    return Promise.all([file!, new File(['x'], 'made.txt')].map(desktopApi.getPathForFile));
  });
  expect(paths).toEqual([path, '']);
});

test('a crashed page is loaded again and speaks with the main process', async () => {
  const session = await page.createCDPSession();
  // Set up before the crash, so that the navigation that follows it is not missed.
  const reloaded = new Promise<void>((resolve) => {
    window.contents.onNavigationStart(() => resolve());
  });
  // Neither awaited nor checked, since the page that should answer is the one that goes down.
  session.send('Page.crash').catch(() => {});
  await reloaded;
  // The tests' handle is taken anew for the page that was loaded again; the next test closes the
  // window through it.
  page = await puppeteerPage(window);
  const stop = echo();
  const heard = await page.evaluate(
    () =>
      new Promise((resolve) => {
        procedureLink.onMessage(resolve);
        (procedureLink.sendMessage as (message: unknown) => void)('still there');
      }),
  );
  stop();
  expect(heard).toBe('still there');
});

test('a window that its owner closes ends its browser; the next one starts another', async () => {
  const { contents } = window;
  const closed = new Promise<void>((resolve) => void window.onClosed(resolve));
  await page.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault()));
  await page.close();
  await closed;
  expect([window.isDestroyed(), contents.isDestroyed(), windows.all()]).toEqual([true, true, []]);
  // Sending to a window that is gone must be ignored, not thrown.
  contents.send(PROCEDURE_CHANNEL, 'nobody hears this');

  const next = await windows.create(options);
  await next.load(`${APP_ORIGIN}/`);
  expect(windows.all()).toEqual([next]);
  // Same folder as the browser just started for `next`, so the profile is taken and the start is
  // turned down with that reason.
  const second = startAppWindows({ browserPath, profileDir: join(folder, 'profile'), headless: true });
  await expect(second.create(options)).rejects.toMatchObject({ reason: 'profile-in-use' });
  await next.close();
  expect(next.isDestroyed()).toBe(true);
});

test('a start at the same moment, whose browser was there first, takes neither the window nor the next start', async () => {
  const profileDir = join(folder, 'shared');
  const note = join(profileDir, 'start.json');
  await mkdir(profileDir);
  // Lies there before the start, so its absence afterwards shows that the start has removed it.
  await writeFile(note, '{}');
  const handsOver = join(folder, 'hands-over');
  // On its first run the script creates the file 'met' and ends at once, as a browser does that
  // hands its start to one already running. On the second run the file exists and the real browser
  // takes over, so the start succeeds only if it is tried again.
  const script = `#!/bin/sh\n[ -e '${folder}/met' ] && exec '${browserPath}' "$@"\n: > '${folder}/met'\n`;
  await writeFile(handsOver, script, { mode: 0o755 });
  const browser = await startWindowBrowser({ browserPath: handsOver, profileDir, headless: true, args: [] });
  onTestFinished(browser.end);
  expect(existsSync(note)).toBe(false);

  const { connection } = browser;
  // Stands for the window that the other start would have opened. Once the app's window is there,
  // a single page must remain.
  await connection.send('Target.createTarget', { url: 'data:,', newWindow: true });
  const rules = { handlers: new Map(), headersFor: () => ({}) };
  await openAppWindow(browser, options, { rules, deliver: () => {} });
  await vi.waitFor(async () => {
    const { targetInfos } = await connection.send('Target.getTargets');
    expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(1);
  });
});

test('a browser that is missing or has no screen is told in one sentence, and the missing one is given up', async () => {
  // A display number on which no screen is expected to answer.
  vi.stubEnv('DISPLAY', ':9');
  const onUnusable = vi.fn();
  const start = (path: string, headless: boolean) =>
    startAppWindows({ browserPath: path, profileDir: join(folder, 'other'), headless, onUnusable }).create(
      options,
    );
  await expect(start(join(folder, 'none'), true)).rejects.toMatchObject({ reason: 'missing' });
  await expect(start(browserPath, false)).rejects.toMatchObject({ reason: 'no-display' });
  // Two starts fail but one call is made: a missing screen says nothing against the browser
  // itself, so that one need not be forgotten.
  expect(onUnusable).toHaveBeenCalledOnce();
  vi.unstubAllEnvs();
});
