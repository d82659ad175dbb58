export { heldBackAmong, heldBackMark } from './heldBackRuns.ts';
export { createAgent, getAgent, listAgents, updateAgent } from './agents/agents.ts';
export { startBuilderSession } from './agents/startBuilderSession.ts';
export { installCatalogSkill, listCatalogSkills, updateCatalogSkill } from './catalog/installedSkills.ts';
export { draftGuideline } from './guidelines/draftGuideline.ts';
export {
  createGuideline,
  deleteGuideline,
  getGuideline,
  listGuidelines,
  toggleGuideline,
  updateGuideline,
} from './guidelines/guidelines.ts';
export { deletePlaybook } from './playbooks/deletePlaybook.ts';
export { deleteRuns } from './playbooks/deleteRuns.ts';
export { duplicatePlaybook } from './playbooks/duplicatePlaybook.ts';
export { getPlaybook, listPlaybooks, playbookTexts, updatePlaybook } from './playbooks/playbooks.ts';
export { regenerateNames } from './playbooks/regenerateNames.ts';
export { rewordedSince } from './playbooks/wordings.ts';
export { previewCredentialIssues } from './previewCredentialIssues.ts';
export { draftSkill } from './skills/draftSkill.ts';
export { createSkillRow, deleteSkill, listSkills, updateSkill } from './skills/skills.ts';
export { deleteAgent, duplicateAgent, exportAgent, setAgentSkills } from './agents/agentActions.ts';
