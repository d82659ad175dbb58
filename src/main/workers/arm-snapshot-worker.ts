/*
 * Runs on a worker thread and posts the answer to the request in workerData back to the parent.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { provide } from '#main/contracts/service.ts';
import { roomUsageSource, type ReportedRoom } from '#main/contracts/usageSources.ts';
import { loadDrizzleAsCommonJs } from '#main/db/loadDrizzleAsCommonJs.ts';
import type { ArmSnapshotRequest } from './arm-snapshot/answerSnapshotRequest.ts';

/** Started once for each report to the organization; posts one message. */

loadDrizzleAsCommonJs();
/**
 * Imported dynamically because a static import would be evaluated before the call above.
 */
const { answerSnapshotRequest } = await import('./arm-snapshot/answerSnapshotRequest.ts');

const { rooms = [], ...request } = workerData as ArmSnapshotRequest & { rooms?: ReportedRoom[] };
// Must precede the answer; without rooms the source lists none.
provide(roomUsageSource, { listRooms: () => rooms });

parentPort?.postMessage(await answerSnapshotRequest(request));
