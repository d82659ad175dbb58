import { parentPort, workerData } from 'node:worker_threads';
import { loadDrizzleAsCommonJs } from '#main/db/loadDrizzleAsCommonJs.ts';
import type { ArmSnapshotRequest } from './arm-snapshot/answerSnapshotRequest.ts';

/** Started once for each report to the organization; posts one message. */

loadDrizzleAsCommonJs();
const { answerSnapshotRequest } = await import('./arm-snapshot/answerSnapshotRequest.ts');

parentPort?.postMessage(await answerSnapshotRequest(workerData as ArmSnapshotRequest));
