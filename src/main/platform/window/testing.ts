import { connect, type ConnectionTransport, type Page } from 'puppeteer-core';
import type { AppWindow } from '#main/contracts/desktop.ts';
import type { Connection, PipeTransport } from './cdp.ts';
import { browsers } from './openAppWindow.ts';

/** The page that a window shows, for tests to click, type and look. It does not report what the page requests. */
export async function puppeteerPage(window: AppWindow): Promise<Page> {
  const running = browsers.get(window);
  if (!running) throw new TypeError('Only windows of startAppWindows() have a page');
  const { connection, transport } = running;
  const browser = await connect({
    transport: await shareTransport(connection, transport),
    defaultViewport: null,
    // Else it is told four things about each file that the page loads, which is half of all that it hears.
    networkEnabled: false,
    issuesEnabled: false,
  });
  const [page] = await browser.pages();
  if (!page) throw new Error('The window has no page any more');
  return page;
}

interface ProtocolMessage {
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
}

/** A second client on the same pipe: it speaks in a browser session of its own and hears only that. */
async function shareTransport(connection: Connection, pipe: PipeTransport): Promise<ConnectionTransport> {
  const { sessionId: ownId } = await connection.send('Target.attachToBrowserTarget');
  const heard = new Set([ownId]);
  const hearFirst = pipe.onmessage;
  const shared: ConnectionTransport = {
    send: (text) => pipe.send(JSON.stringify({ sessionId: ownId, ...(JSON.parse(text) as ProtocolMessage) })),
    close: () => void connection.send('Target.detachFromTarget', { sessionId: ownId }).catch(() => {}),
  };
  pipe.onmessage = (text) => {
    hearFirst?.(text);
    const { sessionId, ...message } = JSON.parse(text) as ProtocolMessage;
    if (sessionId === undefined || !heard.has(sessionId)) return;
    if (message.method === 'Target.attachedToTarget' && message.params?.sessionId) {
      heard.add(message.params.sessionId);
    }
    shared.onmessage?.(JSON.stringify(sessionId === ownId ? message : { ...message, sessionId }));
  };
  return shared;
}
