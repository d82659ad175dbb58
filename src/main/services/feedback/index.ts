export { canSendFeedback, submitFeedback } from './submitFeedback.ts';
