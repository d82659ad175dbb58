import { toast } from 'sonner';
import { afterEach } from 'vitest';
import '#renderer/styles.css';
import { waitPatiently } from './waitPatiently.ts';

// A toast would lie over what the next test clicks, and stay for as long as the pointer is on it.
afterEach(() => void toast.dismiss());

waitPatiently();
