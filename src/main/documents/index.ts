export { authoringTools as documentTools } from './authoring/authoringTools.ts';
export { stripLeadingSectionHeading } from './authoring/composeSections.ts';
export {
  buildDocClarifyPrompt,
  buildDocDraftSectionTurn,
  buildDocDraftSystemPrompt,
  buildDocPhase1Prompt,
  buildDocPhase2Prompt,
} from './authoring/writingPrompts.ts';
export { buildArtifactListProjection, writeArtifactContent } from './documentRecord.ts';
