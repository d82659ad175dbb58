import { parentPort, workerData } from 'node:worker_threads';
import { answerCodingRequest, type CodingRequest } from './coding-agents/answerCodingRequest.ts';

/** Started once for each look at the logs of coding agents; posts one message. */

parentPort?.postMessage(await answerCodingRequest(workerData as CodingRequest));
