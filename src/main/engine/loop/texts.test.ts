/*
 * Pins down texts and shapes that the loop produces: the briefing of a quick task, the feedback on
 * a failed answer, the tools of a draft reply and the cut form of a tool's result. The tests call
 * the functions directly with input made by hand, and no database or engine is set up for them.
 */
import { expect, it } from 'vitest';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { buildQuickTaskBriefing } from './runBriefing.ts';
import { buildVerifierRetryFeedback } from './executeRunCore.ts';
import { pinToolsForDraftReply } from './buildStepTask.ts';
import { truncateEventPayload } from './StepJournal.ts';

/**
 * The blank title must fall back to `Quick Task`, and the prompt must lose its outer spaces.
 */
const task = { title: ' ', prompt: ' Watch the prices ', triggeredAt: '2026-01-01T08:00:00.000Z' };

it('briefs a quick task with what it was given, and nothing else', () => {
  // None of the three criteria is a string with content, so their heading must be missing too.
  expect(buildQuickTaskBriefing({ ...task, successCriteria: ['', 3, ' '] })).toBe(
    '# Task: Quick Task\n\n## Prompt\nWatch the prices\n\n## Trigger context\nTriggered manually at 2026-01-01T08:00:00.000Z.',
  );
  // With all settings on, the snapshot also fixes the order of the sections and the second blank
  // line after the criteria.
  expect(
    buildQuickTaskBriefing({
      ...task,
      title: 'Prices',
      successCriteria: [' Names three shops '],
      outputDestination: 'brief_card',
      silenceWhenUnchanged: true,
      deduplicate: true,
      dedupStreamId: 'prices',
      triggeredBy: 'hook-1',
    }),
  ).toMatchInlineSnapshot(`
    "# Task: Prices

    ## Prompt
    Watch the prices

    ## Success criteria

    - Names three shops (blocking)


    ## Output contract
    Produce a brief card by returning, in your final message, a fenced JSON block tagged \`runSummary\` containing:
    - \`headline\`: one short line (≤80 chars) describing what you found
    - \`teaser\`: one sentence (≤200 chars) giving the most useful detail
    - \`highlights\`: array of up to 3 short bullet strings

    Example:
    \`\`\`runSummary
    { "headline": "...", "teaser": "...", "highlights": ["...", "..."] }
    \`\`\`

    ## Silence policy
    If you find no new or changed information compared to a previous run of this task, respond with \`{ "silent": true }\` only inside the \`runSummary\` block. Skip the brief — the schedule still records that the tick ran.

    ## Deduplication (watch task)
    This task runs repeatedly, so avoid re-processing or re-acting on items you have already handled:
    - Before acting, call \`filter_unseen\` with stream \`"prices"\`, keying each item by a STABLE id (message id, record id, or URL — never a timestamp, index, or position).
    - Act ONLY on the items \`filter_unseen\` reports as unseen.
    - After handling each item — whether or not it warranted action — call \`mark_seen\` with the same stream and key so it is not seen again.
    - If nothing is unseen, emit \`{ "silent": true }\` rather than repeating earlier output.
    This reduces duplicates; it is not a hard guarantee, so still avoid irreversible actions on ambiguous items.

    ## Trigger context
    Triggered by schedule hook \`hook-1\` at 2026-01-01T08:00:00.000Z."
  `);
});

it('tells the agent what its answer lacks, and cuts a long one', () => {
  const verdict: VerifierVerdict = {
    status: 'failed',
    notes: [],
    criteria: [
      { pattern: '/total/', label: '', blocking: true, matched: false },
      { pattern: 'a', label: 'advice', blocking: false, matched: false },
    ],
  };
  const feedback = buildVerifierRetryFeedback(verdict, 'x'.repeat(5000), 2, 2);
  // The empty label makes the feedback show the pattern in its place.
  expect(feedback).toContain('criteria:\n- /total/\n\nPrevious attempt output:\n```\nxxx');
  // The notice states the full length of the answer, not that of the part kept.
  expect(feedback).toContain('\n[... truncated, 5000 chars total ...]\n```');
  // This criterion is unmatched as well, but it isn't blocking.
  expect(feedback).not.toContain('advice');
});

it('offers a draft reply nothing but the tools that it needs', () => {
  const threadRef = { kind: 'gmail', threadId: 't' };
  // Has to pass isSourceLink, or the first call would return undefined whatever the tools are.
  const replyContext = {
    kind: 'gmail',
    url: 'https://mail.example',
    label: 'Mail',
    direction: 'inbound',
    threadRef,
  };
  const tools = pinToolsForDraftReply({ replyContext, replyTools: { send: 'mcp_g_send', read: '' } });
  // The empty `read` adds nothing, so the sending tool stays last.
  expect(tools?.at(-1)).toBe('mcp_g_send');
  // Without a tool to send with, or without a message to reply to, the run isn't restricted.
  expect(pinToolsForDraftReply({ replyContext, replyTools: { read: 'mcp_g_read' } })).toBeUndefined();
  expect(pinToolsForDraftReply({ replyTools: { send: 'mcp_g_send' } })).toBeUndefined();
});

it('keeps the shape of a result that it cuts, also when it cuts it twice', () => {
  // As JSON this takes 519 characters: too long for the limit of 200, short enough for 1000.
  const output = { candidates: ['x'.repeat(500)] };
  const result = { type: 'tool_result', tool: 'scan_source', id: '1', durationMs: 1, outcome: 'ok' } as const;
  const once = truncateEventPayload({ ...result, output }, 200);
  // The first cut left a string of 232 characters, so 50 cuts it again. The shape must still tell
  // of the `candidates` array, which shows that it was carried over and not taken from the string.
  const twice = truncateEventPayload(once, 50);
  expect(twice).toMatchObject({
    outputTruncated: true,
    outputShape: { fieldTypes: { candidates: 'array' } },
  });
  expect(truncateEventPayload({ ...result, output }, 1000)).toEqual({ ...result, output });
});
