export { submitFeedback } from './submitFeedback.ts';
