/*
 * Starts and stops scans and reads their reports, results and deferred discoveries for a
 * workspace. Starting splits the workspace id from the options; blank products are refused, though
 * they may be left out.
 */
import { z } from 'zod';
import {
  landingPlaybooks,
  latestRfpScanReport,
  listRfpDeferredDiscoveries,
  listRfpScanResults,
  rfpScanGroup,
  startRfpScan,
  stopRfpScan,
} from '#main/programs/rfp/index.ts';
import { inWorkspace } from '../procedure.ts';

/**
 * Stopping needs just this pair, and the paged lists build on it.
 */
const ofScan = inWorkspace.input(z.object({ scanId: z.string() }));
/**
 * The first page is asked for without a cursor. A limit, when given, has to be a whole number.
 */
const pageOfScan = ofScan.input(z.object({ cursor: z.string().optional(), limit: z.int().optional() }));

export const scanProcedures = {
  landingPlaybooks: inWorkspace.query(({ input }) => landingPlaybooks(input.workspaceId)),
  startScan: inWorkspace
    .input(
      z.object({
        products: z.string().trim().min(1).optional(),
        researchProductContext: z.boolean().optional(),
        requestKey: z.string().min(1).max(200).optional(),
        origin: z.literal('room_action').optional(),
      }),
    )
    .mutation(({ input: { workspaceId, ...options } }) => startRfpScan(workspaceId, options)),
  stopScan: ofScan.mutation(({ input }) => stopRfpScan(input.workspaceId, input.scanId)),
  scanGroup: inWorkspace
    .input(z.object({ groupId: z.string() }))
    .query(({ input }) => rfpScanGroup(input.workspaceId, input.groupId)),
  latestScanReport: inWorkspace.query(({ input }) => latestRfpScanReport(input.workspaceId)),
  scanResults: pageOfScan.query(({ input }) => listRfpScanResults(input)),
  deferredDiscoveries: pageOfScan.query(({ input }) => listRfpDeferredDiscoveries(input)),
};
