export { deriveCompileVerdict, makeError, severityForError, type CompileVerdict } from './compileErrors.ts';
export { askMailboxAddress, keepMailboxAddresses, mailboxAddress } from './context/mailboxAddresses.ts';
export {
  classifyRecipient,
  ownAddresses,
  resolveSelfAddresses,
  type RecipientVerdict,
} from './context/recipients.ts';
export {
  buildAvailableToolCatalog,
  listCatalogTools,
  type CatalogTool,
  type ToolCatalog,
} from './context/toolCatalog.ts';
export {
  isConsequentialField,
  DELIVERY_RECEIPT_KEYS,
  DURABLE_OUTPUT_KEYS,
  isRecipientField,
  toSnakeCase,
} from './rules/fieldRules.ts';
export { isFetchTool, isInternalSearchTool, isArtifactStep, isTodoStep } from './rules/toolRoles.ts';
export { judgesItself, readersOf } from './rules/judgesItself.ts';
export { computeContractHash, definitionFromTool, type StepDefinition } from './stepDefinitions.ts';
export { type InvariantContext, type Observations } from './validation/invariantContext.ts';
export { applyContextualDemotions, runPostBindPipeline } from './validation/postBindPipeline.ts';
export { propagateWiring } from './validation/propagateWiring.ts';
export { runInvariants } from './validation/runInvariants.ts';
export { runInvariantWarnings, runMcpSchemaAdvisories } from './validation/warnings.ts';
export { summarizeRisk, synthesizeLogicalPlan } from './assembly/semanticToWes.ts';
export { expandPhysicalPlanTemplates } from './assembly/staticPlaceholders.ts';
export { CRITERIA } from './binding/stepParts.ts';
export { compileSemanticPlan } from './compileSemanticPlan.ts';
export { plannedOutcomeOf } from './plannedOutcome.ts';
export { deriveStepName, projectPhysicalPlanToPlaybookSteps } from './playbookSteps.ts';
export { recipientInput, redirectResult } from './redirectResult.ts';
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
export { validateWorkflowGraph } from './workflowGraph.ts';
export { planCritic, type Critique, type PlaybookSuggestion } from './critic/planCritic.ts';
