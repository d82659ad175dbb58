import type { ModelRequest } from '../modelStandIns.ts';

interface Candidate {
  ref: number;
  priorImportance: number;
  severity?: string | null;
  acted?: boolean;
}

function tierOf({ priorImportance, severity, acted }: Candidate): string {
  if (acted || priorImportance < 25) return 'low';
  if (severity === 'critical' || priorImportance >= 75) return 'needs_you';
  return priorImportance >= 50 ? 'worth_knowing' : 'context';
}

/** Puts the cards of Home in order by how important their writers found them. Nothing for other questions. */
export function answerAboutHome({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const [, list] = /^Candidates \(JSON\):\n(\[.*\])$/s.exec(prompt) ?? [];
  if (!list) return undefined;
  const candidates = JSON.parse(list) as Candidate[];
  return JSON.stringify({ rankings: candidates.map((card) => ({ ref: card.ref, tier: tierOf(card) })) });
}
