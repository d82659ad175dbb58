import { toast } from 'sonner';
import { afterEach } from 'vitest';
import '#renderer/styles.css';
import { waitPatiently } from './waitPatiently.ts';

// What the files before have stored, such as the workspace that was open.
localStorage.clear();

// A toast would lie over what the next test clicks, and stay for as long as the pointer is on it.
afterEach(() => void toast.dismiss());

waitPatiently();

// A toast that still slides can miss the press of a button on it, when the machine is busy.
const style = document.createElement('style');
style.textContent = '[data-sonner-toast] { transition: none !important; animation: none !important }';
document.head.append(style);
