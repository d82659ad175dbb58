import { expect, test } from 'vitest';
import { DocumentOutlineSchema, DocumentSpecSchema } from '#shared/schemas/artifact.ts';
import {
  buildDocClarifyPrompt,
  buildDocDraftSectionTurn,
  buildDocDraftSystemPrompt,
  buildDocPhase1Prompt,
  buildDocPhase2Prompt,
} from './writingPrompts.ts';

test.each([buildDocPhase1Prompt, buildDocClarifyPrompt, buildDocPhase2Prompt])(
  '%o puts the context before the form of the answer, and leaves no gap without one',
  (build) => {
    expect(build('We sell bread.')).toContain('We sell bread.\n\nReturn ONLY valid JSON');
    expect(build().split('\n\n')[1]).toMatch(/^Return ONLY valid JSON/);
  },
);

test('answers in the form that the planning prompts show can be stored and drafted from', () => {
  const templateOf = (prompt: string): unknown =>
    JSON.parse(/schema:\n(.*)\n\nRules:/s.exec(prompt)?.[1] ?? '');
  const spec = DocumentSpecSchema.parse(templateOf(buildDocPhase1Prompt()));
  const { sections } = DocumentOutlineSchema.parse(templateOf(buildDocPhase2Prompt()));
  expect(buildDocDraftSystemPrompt(spec, [...sections, ...sections])).toContain(
    `## Full Outline\n1. ${sections[0]?.title} — `,
  );
  const turns = sections.map((section) => buildDocDraftSectionTurn({ ...section, keyPoints: [] }, 2, 5));
  expect(turns[0]?.split('\n')).toEqual([
    expect.stringContaining('section 2 of 5'),
    expect.any(String),
    expect.any(String),
  ]);
});
