import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { Desktop } from '#main/contracts/desktop.ts';
import { markAllPageToursSeen } from '#main/db/index.ts';
import { KEY_BYTES } from '#main/platform/keychain/index.ts';
import type { OpenKeychain } from '#main/platform/index.ts';
import { puppeteerPage } from '#main/platform/window/testing.ts';
import { startTavrin, type RunningTavrin } from '#main/shell/index.ts';
import { approveDeviceLogin } from './approveDeviceLogin.ts';
import { clickWhatAnswers } from './clickWhatAnswers.ts';
import { APPLICATION_PATIENCE_MS } from './patience.ts';
import { sharedBrowser } from './sharedBrowser.ts';
import { showsIn } from './shownWindow.ts';
import { ada, signInBeforehand, type Person } from './signInBeforehand.ts';
import { testKeychain } from './testKeychain.ts';

const NOBODY = 'http://127.0.0.1:1';

/** The same for all applications of a process, so that each can read what the first one has kept. */
const key = randomBytes(KEY_BYTES);

/** A page is looked at where it comes to rest, and lives too briefly to gain by code that is made faster meanwhile. */
const browserSwitches = [
  '--force-prefers-reduced-motion',
  '--js-flags=--single-threaded,--no-maglev,--no-turbofan',
];

export interface TestApp {
  /** The window's page, to click, type and look. */
  page: Page;
  tavrin: RunningTavrin;
  dataDir: string;
  /** Addresses that Tavrin opened in the owner's browser. */
  opened: string[];
  /** Signs in as a new owner and passes the terms, as a person would. */
  signIn(person?: Person, atEachScreen?: (page: Page) => Promise<void>): Promise<void>;
  stop(): Promise<void>;
}

/**
 * The whole application, with its real window, store and channel, on a data folder of its own. Only one at a
 * time runs in a process.
 */
export async function testApp({
  env = {},
  dataDir = mkdtempSync(join(tmpdir(), 'tavrin-test-')),
  keychain = { ...testKeychain({ key }), ready: Promise.resolve(), isLocked: () => false, close: () => {} },
  desktop = {},
  signedIn = false,
  before,
  withWizard = false,
  ownBrowser = false,
}: {
  /** The owner has signed in before, and the window shows Home. For every test that is not about signing in. */
  signedIn?: boolean;
  /** What that owner has stored before as well, such as a key. */
  before?: () => void;
  /** Signing in leads to the older first run instead of Home. */
  withWizard?: boolean;
  /** For a test that looks at the browser's process or profile. It also gets a process of its own. */
  ownBrowser?: boolean;
  desktop?: Partial<Desktop>;
  env?: Record<string, string>;
  dataDir?: string;
  keychain?: OpenKeychain;
} = {}): Promise<TestApp> {
  Object.assign(process.env, {
    TAVRIN_BROWSER: '/usr/bin/chromium',
    TAVRIN_AUTO_CONNECT: '0',
    // Nothing outside this computer is asked about packages.
    TAVRIN_ADVISORY_URL: NOBODY,
    TAVRIN_NPM_REGISTRY_URL: NOBODY,
    TAVRIN_PYPI_REGISTRY_URL: NOBODY,
    ...(withWizard && { TAVRIN_FAST_START: '0' }),
    ...env,
    TAVRIN_USER_DATA: dataDir,
  });
  if (signedIn) await signInBeforehand(keychain, before);
  const opened: string[] = [];
  const tavrin = await startTavrin({
    standIns: {
      keychain,
      browserSwitches,
      startBrowser: ownBrowser ? undefined : sharedBrowser,
      desktop: {
        openExternal: async (url) => void opened.push(url),
        showNotification: () => {},
        showErrorBox: async () => {},
        ...desktop,
      },
    },
  });
  const window = tavrin?.window();
  if (!tavrin || !window) throw new Error('Tavrin runs on this folder already');
  const page = await puppeteerPage(window);
  page.setDefaultTimeout(APPLICATION_PATIENCE_MS);
  clickWhatAnswers(page);
  showsIn(page);
  if (signedIn) await page.locator('nav').wait();

  return {
    page,
    tavrin,
    dataDir,
    opened,
    async signIn(person = ada, atEachScreen) {
      // A tour would lie over what a test clicks.
      markAllPageToursSeen();
      const press = async (text: string) => {
        await page.locator(`::-p-text(${text})`).wait();
        await atEachScreen?.(page);
        await page.locator(`::-p-text(${text})`).click();
      };
      await press('Set up on this computer');
      while (opened.length === 0) {
        const [refusal] = await page.$$eval('[role=alert]', (shown) => shown.map((one) => one.textContent));
        if (refusal) throw new Error(`Nobody can sign in: ${refusal}`);
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
      await atEachScreen?.(page);
      await approveDeviceLogin(opened.at(-1)!, person);
      await press('Agree and continue');
      await page.locator(withWizard ? '::-p-text(Skip setup)' : 'nav').wait();
    },
    async stop() {
      await tavrin.stop();
      for (const folder of [dataDir, `${dataDir}-folder`]) rmSync(folder, { recursive: true, force: true });
    },
  };
}
