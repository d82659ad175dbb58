/*
 * Starts the renderer: it prepares the document, registers the screens and the first-run gate,
 * then draws the app into the page. The modules' own imports run first, the styles ahead of the
 * rest.
 */
import './styles.css';
import { createRoot } from 'react-dom/client';
// The window opens on Home, so that screen comes with the page and not after it.
import './home/HomeScreen.tsx';
import { BrowserLiveHost } from './browser/BrowserLiveHost.tsx';
import { KeyRequestHost } from './chat/keys/KeyRequestHost.tsx';
import { ArtifactUpdatedBridge } from './documents/session/ArtifactUpdatedBridge.tsx';
import { VaultImportNotifier } from './knowledge/library/add/VaultImportNotifier.tsx';
import { FirstRunGate } from './onboarding/FirstRunGate.tsx';
import { screens } from './routes.tsx';
import { TodoDoneNotice } from './runs/operations/TodoDoneNotice.tsx';
import { pressWhatMoved } from './shell/pressWhatMoved.ts';
import { refuseStrayFiles } from './shell/refuseStrayFiles.ts';
import { Root } from './shell/Root.tsx';
import { registerGate, registerScreens } from './shell/screens.ts';
import { suppressContextMenu } from './shell/suppressContextMenu.ts';

suppressContextMenu(document);
refuseStrayFiles(document);
pressWhatMoved(document);
// Both registrations come before the render call, so the screens and the gate are already in place
// when Root first draws.
registerScreens(screens);
registerGate(FirstRunGate);

const page = document.getElementById('root');
// getElementById gives null for a missing element. Throwing here stops the start with a clear
// message.
if (!page) throw new Error('The page has no element to draw into.');
createRoot(page).render(
  <Root
    beside={
      <>
        <BrowserLiveHost />
        <VaultImportNotifier />
        <TodoDoneNotice />
        <KeyRequestHost />
      </>
    }
    services={<ArtifactUpdatedBridge />}
  />,
);
