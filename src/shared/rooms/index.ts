export * from './operationalPlan.ts';
export * from './proposal.ts';
export * from './roomConversation.ts';
export * from './roomRequest.ts';
export * from './roomRunInputs.ts';
export * from './cardTwinKey.ts';
export * from './draftIssues.ts';
export * from './persona.ts';
export * from './programDefinition.ts';
export * from './programKnowledge.ts';
export * from './roomIdentity.ts';
export * from './workContract.ts';
export * from './wallTabs.ts';
export * from './roomBudget.ts';
export * from './roomSetup.ts';
export * from './reviews/actionPlan.ts';
export * from './reviews/classification.ts';
export * from './reviews/deliverable.ts';
export * from './reviews/rankingSignals.ts';
export * from './reviews/reviewTexts.ts';
export * from './reviews/senderCards.ts';
export * from './reviews/session.ts';
export * from './requestStop.ts';
export * from './requestTexts.ts';
export * from './roomResult.ts';
export * from './cardParts.ts';
export * from './listedCard.ts';
export * from './decisionCommands.ts';
export * from './roomBackground.ts';
export * from './roomRunStream.ts';
export * from './cardActions.ts';
export * from './roomToolsView.ts';
export * from './companyRecord.ts';
export * from './setupCards.ts';
export * from './roomJobs.ts';
export * from './backgroundInterval.ts';
export * from './programIndex.ts';
export * from './roomActivity.ts';
export * from './roomMoments.ts';
export { CADENCE_CRON, LEARNED_CADENCES, type LearnedCadence } from './learnedCadences.ts';
export {
  DEMO_RECORD_TYPES,
  isDemoProgramId,
  type DemoProgramId,
  type DemoRecord,
  type DemoRecordDescriptor,
} from './demoRecords.ts';
