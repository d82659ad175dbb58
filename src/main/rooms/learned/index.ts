export { previewWorkflowFromMessage, saveWorkflowFromMessage } from './learnWorkflow.ts';
