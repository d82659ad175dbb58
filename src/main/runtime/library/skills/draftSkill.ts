import { draftWithModel, modelForDrafts } from '#main/models/index.ts';
import type { DraftIntent } from '#shared/schemas/guideline.ts';
import { SkillInstructionsSchema, SkillProfileSchema, type SkillProfile } from '#shared/schemas/skill.ts';
import { buildSkillPhase1Prompt } from './buildSkillPhase1Prompt.ts';
import { buildSkillPhase2Prompt } from './buildSkillPhase2Prompt.ts';
import { describeWorkspaceResources } from '#main/lib/index.ts';

export type SkillDraftEvent =
  | { phase: 'generating-profile' }
  | { phase: 'profile-ready'; profile: SkillProfile }
  | { phase: 'generating-instructions' }
  | { phase: 'instructions-ready'; instructions: string };

/** Designs a skill from the owner's words: first what it is, then what it says. Nothing is stored. */
export async function* draftSkill(
  { workspaceId, intent }: DraftIntent,
  signal?: AbortSignal,
): AsyncGenerator<SkillDraftEvent> {
  const call = { workspaceId, model: modelForDrafts(workspaceId), signal };
  yield { phase: 'generating-profile' };
  const profile = await draftWithModel({
    ...call,
    systemPrompt: buildSkillPhase1Prompt(),
    userMessage: intent,
    schema: SkillProfileSchema,
  });
  yield { phase: 'profile-ready', profile };
  yield { phase: 'generating-instructions' };
  const { instructions } = await draftWithModel({
    ...call,
    systemPrompt: buildSkillPhase2Prompt(describeWorkspaceResources(workspaceId)),
    userMessage: `# What the owner asked for\n\n${intent}\n\n# The skill's profile\n\n${JSON.stringify(profile, null, 2)}`,
    schema: SkillInstructionsSchema,
  });
  yield { phase: 'instructions-ready', instructions };
}
