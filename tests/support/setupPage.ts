import { waitPatiently } from './waitPatiently.ts';

// Once for all the files that share a page.
waitPatiently();

// A toast that still slides can miss the press of a button on it, when the machine is busy.
const style = document.createElement('style');
style.textContent = '[data-sonner-toast] { transition: none !important; animation: none !important }';
document.head.append(style);
