export {
  deriveCompileVerdict,
  makeError,
  makeFallbackError,
  severityForError,
  SUPPORTED_ARCHETYPES,
  type CompileVerdict,
} from './compileErrors.ts';
export { keepMailboxAddresses } from './context/mailboxAddresses.ts';
export {
  classifyRecipient,
  normalizeEmailAddress,
  ownAddresses,
  resolveSelfAddresses,
  UNSPECIFIED_RECIPIENT,
  type RecipientVerdict,
} from './context/recipients.ts';
export {
  buildAvailableToolCatalog,
  connectionToolEntry,
  listCatalogTools,
  type AvailableTools,
  type CatalogTool,
  type ToolCatalog,
  toolOf,
} from './context/toolCatalog.ts';
export {
  isConsequentialField,
  DELIVERY_RECEIPT_KEYS,
  DURABLE_OUTPUT_KEYS,
  FIELD_ALIASES,
  isRecipientField,
  toSnakeCase,
} from './rules/fieldRules.ts';
export {
  isFetchTool,
  isInternalSearchTool,
  isArtifactStep,
  isTodoStep,
  STAGING_CONSUMER_TOOLS,
} from './rules/toolRoles.ts';
export { judgesItself, readersOf } from './rules/judgesItself.ts';
export {
  buildInputPorts,
  computeContractHash,
  definitionForStep,
  definitionFromTool,
  NON_TOOL_DEFINITIONS,
  type InputPort,
  type OutputPort,
  type StepDefinition,
} from './stepDefinitions.ts';
export {
  getOutputFieldNames,
  getRequiredInputFields,
  readFieldShape,
  type FieldShape,
  hasTrustedSchema,
  propertiesOf,
} from './toolSchemas.ts';
export { staticText, type InvariantContext, type Observations } from './validation/invariantContext.ts';
export {
  applyContextualDemotions,
  reconcileDependencies,
  runPostBindPipeline,
  suppressDerivativeErrors,
  type PostBindInput,
  type PostBindResult,
} from './validation/postBindPipeline.ts';
export { propagateWiring, type WiringResult } from './validation/propagateWiring.ts';
export { runRepairLadder, type LadderResult, type ShapeRepair } from './validation/repairLadder.ts';
export { runInvariants } from './validation/runInvariants.ts';
export {
  collectStaticTemplateRefs,
  runInvariantWarnings,
  runMcpSchemaAdvisories,
  type StaticTemplateRef,
} from './validation/warnings.ts';
export {
  compareBinderWiring,
  wiringParityDecision,
  type WiringFinding,
  type WiringParityReport,
} from './validation/wiringParity.ts';
export { deriveJudgmentScope } from './validation/wordingChecks.ts';
export {
  buildPhysicalPlan,
  buildWorkSpec,
  summarizeRisk,
  synthesizeLogicalPlan,
} from './assembly/semanticToWes.ts';
export { expandPhysicalPlanTemplates } from './assembly/staticPlaceholders.ts';
export { CRITERIA } from './binding/stepParts.ts';
export { compileSemanticPlan, type CompileOptions } from './compileSemanticPlan.ts';
export { plannedOutcomeOf } from './plannedOutcome.ts';
export { deriveStepName, projectPhysicalPlanToPlaybookSteps, type StepProjection } from './playbookSteps.ts';
export { recipientInput, redirectResult } from './redirectResult.ts';
export { checkRecordsDurability, recordEdges, type DurabilityVerdict } from './recordsDurability.ts';
export { ensureRfpProposalPlaybook } from './seeds/proposalPlaybook.ts';
export {
  buildCompiledPlaybookColumns,
  compileSeedColumns,
  compileStrictly,
  closingStepsOf,
  ensureSeedCompiled,
  followsItsSeed,
  PLAN_COMPILER_VERSION,
  type SeedColumns,
} from './seeds/seedCompile.ts';
export {
  operationOutputKind,
  prepareWorkflowGraph,
  validateWorkflowGraph,
  withCompletionGuidance,
} from './workflowGraph.ts';
export { planCritic, type Critique, type PlaybookSuggestion } from './critic/planCritic.ts';
