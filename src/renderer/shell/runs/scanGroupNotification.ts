/*
 * Turns the state of a group of searches into at most one notice. The cases are tried in a fixed
 * order: unfinished, managed report, no runs, all missed, some missed, sources skipped, success.
 * The first that holds returns, so each later case may rely on the earlier ones not holding.
 */
import type { Notice } from './runNotice.ts';

/** Several searches for tenders that were started together. */
export interface ScanGroup {
  finished: boolean;
  /** How many tenders fit. */
  found: number;
  runs: readonly { label: string | null; status: string; error: string | null }[];
  sourceProblems?: readonly { label: string; reason: string }[];
  /** Present when one search looked after all the others. */
  managedReport?: { lifecycle: string; headline: string } | null;
}

const list = new Intl.ListFormat('en-US');

/** Labels as they stand in a sentence; nothing without any. */
function sourcesPhrase(labels: readonly (string | null)[]): string {
  // A null label becomes undefined through the optional call, and a blank one becomes empty; both
  // drop out.
  const named = labels.map((label) => label?.trim()).filter((label) => label !== undefined && label !== '');
  // The set drops repeats: 'A', null, 'A', 'B' gives "A and B". Without labels the result is an
  // empty string, which lets callers fall back with ||.
  return list.format(new Set(named as string[]));
}

const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

const foundTitle = (found: number) => {
  if (found === 0) return 'RFP search finished: nothing fit yet';
  return found === 1 ? 'RFP search finished: 1 RFP fits you' : `RFP search finished: ${found} RFPs fit you`;
};

/** What came of a search; nothing while it is under way. */
export function scanGroupNotification(group: ScanGroup): Notice | null {
  const { finished, found, runs, sourceProblems = [], managedReport } = group;
  if (!finished) return null;
  // The report outranks the runs and the count, neither of which is read here.
  if (managedReport) {
    return {
      kind: managedReport.lifecycle === 'failed' ? 'error' : 'warning',
      title: managedReport.headline,
      description: 'Open the search report for each scout’s status and exact run log.',
    };
  }
  // An empty group would otherwise pass the comparison below as 0 === 0 and be told as an error.
  if (runs.length === 0) return null;

  const missed = runs.filter(({ status }) => status === 'failed' || status === 'cancelled');
  if (missed.length === runs.length) {
    // Null and blank messages are passed over, so the first run with a real one speaks for the
    // group.
    const error = missed.map((run) => run.error?.trim()).find(Boolean);
    return {
      kind: 'error',
      title: 'The RFP search couldn’t finish',
      description: error ?? 'Open the RFP room to see what happened.',
    };
  }

  const title = foundTitle(found);
  if (missed.length > 0) {
    const what = sourcesPhrase(missed.map(({ label }) => label));
    return {
      kind: 'warning',
      title,
      description: `${capitalized(what) || 'Some sources'} couldn’t be searched this time.`,
    };
  }
  const [problem, ...others] = sourceProblems;
  if (problem) {
    const skipped = others.map(({ label }) => label).join(', ');
    // With a single problem the list is empty and nothing is added; with two others, B and C, it
    // reads " B, C were skipped too."
    const more = skipped && ` ${skipped} ${others.length > 1 ? 'were' : 'was'} skipped too.`;
    return {
      kind: 'warning',
      title,
      description: `${problem.label} wasn’t searched: ${problem.reason}.${more}`,
    };
  }
  const searched = `Searched ${sourcesPhrase(runs.map(({ label }) => label)) || 'every source'}.`;
  return {
    kind: 'success',
    title,
    description: found > 0 ? searched : `${searched} Broadening what you sell usually helps.`,
  };
}
