import { bridgeChannels } from '#bridge/index.ts';
import { application } from '#main/contracts/application.ts';
import { desktop, type AppWindows, type PageMessage } from '#main/contracts/desktop.ts';

/** The area behind the window's own buttons, as the page colours its background in each theme. */
const titleBarColours = {
  light: { color: '#f1f1ed', symbolColor: '#17221e' },
  dark: { color: '#111815', symbolColor: '#e6ebe7' },
};

/** Answers what the page asks of the desktop besides its procedure calls. */
export function answerDesktopRequests(windows: Pick<AppWindows, 'all' | 'onMessage'>): void {
  const windowOf = ({ sender }: PageMessage) => windows.all().find(({ contents }) => contents === sender);

  windows.onMessage(bridgeChannels.titleBarOverlay, (message) => {
    if (message.payload !== 'light' && message.payload !== 'dark') return;
    windowOf(message)?.setTitleBarOverlay(titleBarColours[message.payload]);
  });
  windows.onMessage(bridgeChannels.notification, (message) => {
    const { title, body } = message.payload as { title: unknown; body: unknown };
    desktop.showNotification({
      title: String(title),
      body: String(body),
      // The window may have been closed since.
      onClick: () => application.showWindow(),
    });
  });
}
