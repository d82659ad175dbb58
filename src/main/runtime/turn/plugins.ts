import { contextBuilder } from '../context/contextBuilder.ts';
import { browserRelease } from '../guards/browserRelease.ts';
import { connectionGuard, plannerGuard, sendGuard } from '../guards/dispatch/dispatchGuards.ts';
import { resolveRehearsalMock } from '../guards/dispatch/resolveRehearsalMock.ts';
import { compiledPlan } from '../guards/plan/compiledPlan.ts';
import { lastingChangeGuard } from '../guards/lastingChanges.ts';
import { ownersThingsGuard } from '../guards/ownersThings.ts';
import { repeatedWorkflowGuard } from '../guards/repeatedWorkflows.ts';
import { outsideTextMarks } from '../guards/outsideText.ts';
import { rfpCollectorGuard } from '../guards/rfpCollectorGuard.ts';
import { roomCapabilitiesNotice } from '../guards/roomCapabilities.ts';
import { webAddressGuard, writtenAddresses } from '../guards/webAddresses.ts';
import { workflowGuard } from '../guards/workflow/workflowGuard.ts';
import { buildRunCoverage } from '../judges/coverage/buildRunCoverage.ts';
import { generateFollowupSuggestions } from '../judges/generateFollowupSuggestions.ts';
import { iterationJudge } from '../judges/iteration/judgeIteration.ts';
import { auditUntraceableIdentifiers, stripUntraceableUrls } from '../judges/links/auditLinks.ts';
import { repairUntraceableUrls } from '../judges/links/repairUntraceableUrls.ts';
import { historyCompression } from '../trackers/compression/historyCompression.ts';
import { repeatedFailures, repeatedSearches } from '../trackers/repeats/repeatedCalls.ts';
import { connectionEvidence, fetchedRecords } from '../trackers/staging/keepFetchedResults.ts';
import { rfpRecorder } from '../trackers/staging/rfpRecorder.ts';
import type { TurnHooks, TurnServices } from './hooks.ts';

/** The guards, trackers and judges of a turn, in the order in which they speak. */
export const turnHooks: readonly TurnHooks[] = [
  rfpCollectorGuard,
  roomCapabilitiesNotice,
  plannerGuard,
  connectionGuard,
  sendGuard,
  repeatedFailures,
  ownersThingsGuard,
  // Asks the owner, so whatever refuses a call stands above it.
  workflowGuard,
  webAddressGuard,
  lastingChangeGuard,
  repeatedWorkflowGuard,
  // Whatever refuses a call stands above them.
  writtenAddresses,
  outsideTextMarks,
  compiledPlan,
  historyCompression,
  iterationJudge,
  repeatedSearches,
  // Plans the call, so whatever refuses one stands above it.
  rfpRecorder,
  fetchedRecords,
  connectionEvidence,
  browserRelease,
];

/** What a turn needs exactly one of. */
export const turnServices: TurnServices = {
  contextBuilder,
  linkAudit: { auditUntraceableIdentifiers, repairUntraceableUrls, stripUntraceableUrls },
  buildRunCoverage,
  resolveRehearsalMock,
  generateFollowupSuggestions,
};
