/*
 * Turns the logged browser actions of a run into a recipe of steps and page hashes, and keeps it
 * as one JSON file per playbook. recordRecipeEntry adds an entry to the log in browserSession for
 * a planned call. Later saveRecipeFromRun takes that log, lets buildRecipeFromLog accept it or
 * name the reason against it, and writes the result. A refused log leaves a file saved earlier as
 * it was. What is read back goes through RecipeSchema, so a missing or malformed file counts as no
 * recipe.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { timestamp } from '#main/db/index.ts';
import {
  hashPageText,
  RecipeCheckpointSchema,
  RecipeStepSchema,
  type RecipeCheckpoint,
  type RecipeLogEntry,
  type RecipeStep,
} from '#shared/browser/index.ts';
import { browserAgentDirs } from '../host/folders.ts';
import { browserSession } from '../session/BrowserSession.ts';
import { safeHolderDir } from './browserFiles.ts';
import { maskSecrets } from './masking.ts';
import type { ActionBasis, BrowserCallPlan } from './plan.ts';
import { extractRanCode, parseDownloadLines } from './resultSections.ts';
import { parseRecipeSteps } from './statements.ts';

const PAGE_TEXT_TIMEOUT_MS = 12_000;

const RecipeSchema = z.object({
  version: z.literal(1),
  playbookId: z.string(),
  savedAt: z.string(),
  /** When the checkpoints were last renewed; until then they are as old as the steps. */
  checkpointsAt: z.string().optional(),
  sourceRunId: z.string(),
  steps: z.array(RecipeStepSchema).min(1),
  checkpoints: z.array(RecipeCheckpointSchema).min(1),
  replaysSinceFull: z.int().nonnegative(),
});

/** What a scheduled run did in the browser, for the next runs of its playbook to repeat. */
export type Recipe = z.infer<typeof RecipeSchema>;

/** `resultText` is undefined for a call that failed or was not made. */
export async function recordRecipeEntry(
  plan: BrowserCallPlan,
  basis: ActionBasis,
  resultText: string | undefined,
): Promise<void> {
  const { connectionId, holder, decision, typedSecret, task } = plan;
  // A call without a result is logged too, with no steps and auto false. buildRecipeFromLog then
  // turns the run down instead of saving steps with a gap, unless a later hand-off cuts the entry
  // away.
  const failed = resultText === undefined;
  // A replay reads no files, and would report "no change" of a download that it never looked at.
  const code = !failed && parseDownloadLines(resultText).length === 0 && extractRanCode(resultText);
  const host = failed ? undefined : browserSession.hostFor(connectionId);
  // A page that does not answer in time leaves the hash null. That does no harm until
  // buildRecipeFromLog needs a checkpoint at this action.
  const page = await host?.request('pageText', null, PAGE_TEXT_TIMEOUT_MS).catch(() => undefined);
  const pageUrl = page?.url ?? browserSession.getState(connectionId).pageUrl;
  browserSession.recordRecipeEntry(holder.id, {
    kind: 'action',
    steps: code ? parseRecipeSteps(code) : null,
    auto: !failed && decision === 'auto' && basis !== 'approved',
    sensitive: typedSecret || maskSecrets(pageUrl, task.secretsAccessed) !== pageUrl,
    pageUrl,
    textHash: page ? hashPageText(page.text) : null,
  });
}

const MONTHS =
  '(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|(?:nov|dec)(?:ember)?)';
/**
 * A year alone is enough. 31.01.2026 is caught by its year in the first form, 31.01.26 by the
 * second, "Feb 3" by the third and "3 Feb" by the fourth.
 */
const DATES = [
  // Also in one piece, as in 20260131.
  String.raw`(?<!\d)(?:19|20)\d\d(?:[01]\d[0-3]\d)?(?!\d)`,
  String.raw`(?<!\d)\d\d?[./-]\d\d?[./-]\d\d(?!\d)`,
  String.raw`\b${MONTHS}\W{1,3}\d`,
  String.raw`\d\W{0,3}${MONTHS}\b`,
].map((form) => new RegExp(form, 'i'));

/** The next run would open last week's page again, or search for last week. */
function namesDate(step: RecipeStep): boolean {
  // The host stays out of the test, so a website called shop2024.example can still be opened. A
  // step without an address, or with one that does not parse, gives three empty strings.
  const { pathname = '', search = '', hash = '' } = ('url' in step && URL.parse(step.url)) || {};
  const texts = [
    pathname + search + hash,
    'value' in step ? step.value : undefined,
    'locator' in step ? step.locator.value : undefined,
  ];
  return texts.some((text = '') => DATES.some((form) => form.test(text)));
}

export function buildRecipeFromLog(
  log: readonly RecipeLogEntry[],
): Pick<Recipe, 'steps' | 'checkpoints'> | { reason: string } {
  // What came before the last hand-off is dropped. Without a hand-off findLastIndex gives -1, so
  // the slice starts at 0 and keeps the whole log.
  const afterHandOff = log.slice(log.findLastIndex(({ kind }) => kind === 'hand_off') + 1);
  const actions = afterHandOff.filter((entry) => entry.kind === 'action');
  if (actions.length === 0) return { reason: 'the run did not act in the browser' };
  if (log.some((entry) => entry.kind === 'hand_off' && !entry.continued)) {
    return { reason: 'the run needed a person and did not get one' };
  }
  const steps: RecipeStep[] = [];
  const checkpoints: RecipeCheckpoint[] = [];
  let lastUrl: string | null = null;
  for (const [index, action] of actions.entries()) {
    if (!action.auto) return { reason: 'an action needed approval' };
    if (action.sensitive) return { reason: 'the run typed a saved password' };
    if (!action.steps) return { reason: 'an action is not one Tavrin can repeat' };
    if (action.steps.some(namesDate)) return { reason: 'a step names a date' };
    steps.push(...action.steps);
    const { pageUrl: url, textHash: hash } = action;
    // A checkpoint is due when the address differs from the last known one, and after the last
    // action. Three actions of one step each, on pages A, A and B, give checkpoints after steps 0
    // and 2. An action may add several steps, so afterStep is the index of the last one pushed,
    // not the index of the action.
    if (index === actions.length - 1 || (url && url !== lastUrl)) {
      if (!url || !hash) return { reason: 'a page could not be read to compare later' };
      checkpoints.push({ afterStep: steps.length - 1, url, hash });
    }
    lastUrl = url ?? lastUrl;
  }
  // Steps that began with a click would depend on whatever page happens to be open at the replay.
  return steps[0]?.op === 'goto'
    ? { steps, checkpoints }
    : { reason: 'the run did not start by opening a page' };
}

/** The hash keeps two ids apart whose safe forms are the same. */
function recipeFile(playbookId: string): string {
  const hash = createHash('sha256').update(playbookId).digest('hex').slice(0, 12);
  return join(browserAgentDirs().recipes, `${safeHolderDir(playbookId)}-${hash}.json`);
}

function readRecipe(file: string): Recipe | undefined {
  try {
    return RecipeSchema.safeParse(JSON.parse(readFileSync(file, 'utf8'))).data;
  } catch {
    return undefined;
  }
}

export const loadRecipe = (playbookId: string): Recipe | undefined => readRecipe(recipeFile(playbookId));

export function writeRecipe(recipe: Recipe): void {
  const file = recipeFile(recipe.playbookId);
  mkdirSync(browserAgentDirs().recipes, { recursive: true, mode: 0o700 });
  // The text goes to a second file that then takes the place of the first, so a reader does not
  // meet a half-written recipe. A leftover .new file is not listed, as its name does not end in
  // .json.
  writeFileSync(`${file}.new`, JSON.stringify(recipe, null, 2));
  renameSync(`${file}.new`, file);
}

export function saveRecipeFromRun(
  runId: string,
  playbookId: string,
): { saved: true } | { saved: false; reason: string } {
  const log = browserSession.takeRecipeLog(runId);
  const built = log.length > 0 ? buildRecipeFromLog(log) : { reason: 'the run did not use the browser' };
  if ('reason' in built) return { saved: false, ...built };
  const savedAt = timestamp();
  writeRecipe({ version: 1, playbookId, savedAt, sourceRunId: runId, ...built, replaysSinceFull: 0 });
  return { saved: true };
}

export function listBrowserRecipes(
  playbookId?: string,
): { playbookId: string; steps: number; savedAt: string }[] {
  const { recipes: folder } = browserAgentDirs();
  let names: string[];
  try {
    names = readdirSync(folder).filter((name) => name.endsWith('.json'));
  } catch {
    return [];
  }
  return names
    .flatMap((name) => readRecipe(join(folder, name)) ?? [])
    .filter((recipe) => playbookId === undefined || recipe.playbookId === playbookId)
    .map((recipe) => ({
      playbookId: recipe.playbookId,
      steps: recipe.steps.length,
      savedAt: recipe.savedAt,
    }));
}

export const forgetBrowserRecipe = (playbookId: string): void =>
  rmSync(recipeFile(playbookId), { force: true });
