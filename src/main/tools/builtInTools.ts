import { cardTools } from './cards/index.ts';
import { draftAgentConfig } from './code/draftAgentConfig.ts';
import { runCode } from './code/runCode.ts';
import { useCredential } from './credentials/useCredential.ts';
import { customDispatch } from './customTools/CustomToolRegistry.ts';
import { llmJudgment } from './judgment/llmJudgment.ts';
import { outputTool } from './output/outputTool.ts';
import { planningTools } from './planning/index.ts';
import { resolveProcurementDomains } from './procurement/resolveProcurementDomains.ts';
import { recordTools } from './records/index.ts';
import type { ToolDefinition } from './registry/toolDefinition.ts';
import { activateTools } from './runs/activateTools.ts';
import { healthCheckConnection } from './runs/healthCheckConnection.ts';
import { reportProgress } from './runs/reportProgress.ts';
import { requestReview } from './runs/requestReview.ts';
import { runPlaybook } from './runs/runPlaybook.ts';
import { searchIntegrationTools } from './runs/searchIntegrationTools.ts';
import { getEntity } from './search/getEntity.ts';
import { listEntities } from './search/listEntities.ts';
import { searchArtifactContent } from './search/searchArtifactContent.ts';
import { searchWorkspace } from './search/searchWorkspace.ts';
import { webTools } from './web/index.ts';
import { compareArtifacts } from './workspace/compareArtifacts.ts';
import { fetchLinkedContent } from './workspace/fetchLinkedContent.ts';
import { getCosts } from './workspace/getCosts.ts';
import { patchDocument } from './workspace/patchDocument.ts';
import { quoteFreight } from './workspace/quoteFreight.ts';
import { saveFile } from './workspace/saveFile.ts';
import { saveLearning } from './workspace/saveLearning.ts';
import { summarizeOutput } from './workspace/summarizeOutput.ts';
import { updateAgent } from './workspace/updateAgent.ts';
import { updateTodo } from './workspace/updateTodo.ts';

/** The tools of this area. A new one is a line here. */
const tools: readonly ToolDefinition[] = [
  activateTools,
  compareArtifacts,
  customDispatch,
  draftAgentConfig,
  fetchLinkedContent,
  getCosts,
  getEntity,
  healthCheckConnection,
  listEntities,
  llmJudgment,
  outputTool,
  patchDocument,
  ...planningTools,
  reportProgress,
  requestReview,
  resolveProcurementDomains,
  runCode,
  runPlaybook,
  saveFile,
  saveLearning,
  searchArtifactContent,
  searchIntegrationTools,
  searchWorkspace,
  summarizeOutput,
  updateAgent,
  updateTodo,
  useCredential,
  ...webTools,
  ...recordTools,
  ...cardTools,
];

/** `TAVRIN_ENABLE_FREIGHT_DEMO` adds the tool of the freight demo. */
export const builtInTools = (env: NodeJS.ProcessEnv): readonly ToolDefinition[] =>
  env.TAVRIN_ENABLE_FREIGHT_DEMO === '1' ? [...tools, quoteFreight] : tools;
