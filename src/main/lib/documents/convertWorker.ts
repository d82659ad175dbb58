/** The thread in which texts become block documents. */
import { parentPort } from 'node:worker_threads';
import { normalizeKnowledgeContent } from './markdownToDocument.ts';

parentPort?.on('message', (text: string) => parentPort?.postMessage(normalizeKnowledgeContent(text), []));
