import './styles.css';
import { createRoot } from 'react-dom/client';
import { Root } from './shell/Root.tsx';
import { suppressContextMenu } from './shell/suppressContextMenu.ts';

suppressContextMenu(document);

const page = document.getElementById('root');
if (!page) throw new Error('The page has no element to draw into.');
createRoot(page).render(<Root />);
