/*
 * Settles the final output of a playbook from four sources: the draft, its newest preview, the
 * requirements and, for an edit, the playbook being edited. Each source is first brought to one
 * form or to null, and the first in that order that is not null wins whole, with no merging of
 * fields between sources.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { PlaybookDraft } from '#shared/schemas/playbookDraft.ts';
import {
  FINAL_DESTINATIONS,
  PlaybookFinalOutputSchema,
  type PlaybookFinalOutput,
} from '#shared/schemas/playbookOutput.ts';
import type { SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import { readNewestEvents } from '../events/eventLog.ts';

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/**
 * Takes an object or its JSON text. Without a valid format the result is null, whereas an invalid
 * destination is only left out. Its key is then absent rather than undefined, so the spread in
 * `fromPreview` keeps `workspace`.
 */
function normalizeFinalOutput(raw: unknown): PlaybookFinalOutput | null {
  const value = typeof raw === 'string' ? parseJson(raw) : raw;
  if (!isRecord(value)) return null;
  const { shape } = PlaybookFinalOutputSchema;
  const format = shape.format.safeParse(value.format).data;
  const destination = shape.destination.safeParse(value.destination).data;
  const description = typeof value.description === 'string' ? value.description : '';
  return format ? { format, ...(destination && { destination }), description } : null;
}

function fromPreview(payload: unknown): PlaybookFinalOutput | null {
  const output = normalizeFinalOutput(payload);
  return output && { destination: 'workspace', ...output };
}

/**
 * Prose stands in for the format here. A kind without a destination in the table gives null, and
 * the search goes on to the next source.
 */
function fromRequirements(requirements: SessionRequirements | undefined): PlaybookFinalOutput | null {
  const destination = requirements && FINAL_DESTINATIONS[requirements.outputDestination.kind];
  return destination ? { format: 'prose', destination, description: '' } : null;
}

export const fetchLatestOutputPreviewPayload = (sessionId: string): unknown =>
  readNewestEvents(sessionId, 'output_preview')[0]?.payload ?? null;

export function resolveFinalOutputForPromote(input: {
  draft: PlaybookDraft | undefined;
  previewPayload: unknown;
  requirements: SessionRequirements | undefined;
  isReEdit: boolean;
  existingPlaybookFinalOutput?: unknown;
}) {
  const candidates = [
    { source: 'draft', finalOutput: normalizeFinalOutput(input.draft?.finalOutput) },
    { source: 'preview', finalOutput: fromPreview(input.previewPayload) },
    { source: 'requirements', finalOutput: fromRequirements(input.requirements) },
    {
      source: 'existing',
      finalOutput: input.isReEdit ? normalizeFinalOutput(input.existingPlaybookFinalOutput) : null,
    },
  ] as const;
  return (
    candidates.find(({ finalOutput }) => finalOutput) ?? ({ source: 'none', finalOutput: null } as const)
  );
}
