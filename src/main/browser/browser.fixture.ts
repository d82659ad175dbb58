import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest';
import { installFromCatalog, mcpBridge } from '#main/connections/index.ts';
import { desktop, keychain, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { openDatabaseConnection } from '#main/db/connection/openDatabaseConnection.ts';
import { getSqlite } from '#main/db/index.ts';
import { startShop, type Shop } from '#tests/support/standIns/shop.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { provideBrowserHost } from './provideBrowserHost.ts';
import { browserSession } from './session/BrowserSession.ts';

export interface TestBrowser {
  shop: Shop;
  /** The catalog's browser connection, with the shop among its allowed websites. */
  id: string;
  dataDir: string;
  notifications: string[];
  /** Through the bridge, past any policy. Answers with the result's text, also when that is an error. */
  call(tool: string, args?: Record<string, unknown>): Promise<string>;
  /** Reads the page and finds the element that a snapshot lists as `button "Sign in"`, for example. */
  ref(element: string): Promise<string>;
}

/**
 * Gives each test of the file a shop and a connected browser connection: the real host and real Chromium. They start
 * once, which takes longer than most tests. What one test has left open is closed for the next one's agent, as for any
 * other work.
 */
export function useTestBrowser(): TestBrowser {
  useTestDatabase();
  const t = {
    async call(tool, args = {}) {
      const { content } = await mcpBridge.callToolDetailed(t.id, tool, args);
      return content.map((block) => (block.type === 'text' ? block.text : `<${block.type}>`)).join('\n');
    },
    async ref(element) {
      const snapshot = await t.call('browser_snapshot');
      const [, ref] = new RegExp(`- ${RegExp.escape(element)}.*\\[ref=(\\w+)`).exec(snapshot) ?? [];
      if (!ref) throw new Error(`No ${element} in ${snapshot}`);
      return ref;
    },
  } as TestBrowser;
  /** The connection's rows, which each test's own database begins with. */
  const kept: { installed?: Buffer } = {};

  beforeAll(() => {
    t.dataDir = mkdtempSync(join(tmpdir(), 'tavrin-browser-'));
    vi.stubEnv('TAVRIN_USER_DATA', t.dataDir);
    // What it has encrypted lasts as long as the connection.
    provide(keychain, testKeychain());
  });
  beforeEach(async () => {
    t.notifications = [];
    provide(desktop, { showNotification: ({ body }) => void t.notifications.push(body) } as Desktop);
    provideBrowserHost({ TAVRIN_BROWSER: '/usr/bin/chromium', ...process.env });
    t.shop = await startShop();
    if (kept.installed && browserSession.hostFor(t.id)) {
      setConnection(openDatabaseConnection(kept.installed), true);
      return browserSession.releaseLease(t.id);
    }
    t.id = (await installFromCatalog('browser', { ALLOWED_HOSTS: t.shop.host })).id;
    kept.installed = getSqlite().serialize();
  });
  afterEach(() => t.shop.stop());
  afterAll(async () => {
    await mcpBridge.disconnectAll();
    rmSync(t.dataDir, { recursive: true, force: true });
  });
  return t;
}
