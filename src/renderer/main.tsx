import './styles.css';
import { createRoot } from 'react-dom/client';
import { screens } from './routes.tsx';
import { Root } from './shell/Root.tsx';
import { registerScreens } from './shell/screens.ts';
import { suppressContextMenu } from './shell/suppressContextMenu.ts';

suppressContextMenu(document);
registerScreens(screens);

const page = document.getElementById('root');
if (!page) throw new Error('The page has no element to draw into.');
createRoot(page).render(<Root />);
