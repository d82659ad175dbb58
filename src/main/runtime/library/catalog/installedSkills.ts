/*
 * Joins the catalog with the skills table: it lists entries with their state in a workspace,
 * installs them and updates them. A row belongs to an entry through `sourceSkillId`, and its
 * `sourceRevision` tells whether the pin has moved since. Installing and updating share a pattern:
 * look in the database, fetch the text, look again, then write. The second look is needed because
 * other calls can run during the fetch, while nothing is awaited between it and the write.
 */
import { and, eq, isNotNull } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, skills, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { type SkillCatalogEntry, SkillCatalogEntrySchema } from '#shared/schemas/skillCatalog.ts';
import {
  normalizeSkillInstructions,
  projectSkillInstructions,
  storedInstructions,
} from '../skills/skillInstructions.ts';
import { createSkillRow, type SkillRow } from '../skills/skills.ts';
import { TAVRIN_AUTHORED_GUIDANCE } from './entries/authoredGuidance.ts';
import { bundledSkillCatalog } from './entries/bundledSkillCatalog.ts';
import { TAVRIN_NATIVE_SKILLS } from './entries/nativeSkills.ts';
import { resolveSkillBody } from './resolveSkillBody.ts';

const log = createLogger('skill-catalog');

export interface CatalogSkill extends SkillCatalogEntry {
  installed: boolean;
  installedSkillId: string | null;
  /**
   * Null when nothing is installed, but also for a skill that came without a revision, so
   * `installed` is the field to ask.
   */
  installedRevision: string | null;
  updateAvailable: boolean;
}

/** The catalog, with what the workspace has installed of it. */
export function listCatalogSkills(workspaceId: string): CatalogSkill[] {
  const installed = new Map(
    getDb()
      .select({ id: skills.id, entryId: skills.sourceSkillId, revision: skills.sourceRevision })
      .from(skills)
      .where(and(eq(skills.workspaceId, workspaceId), isNotNull(skills.sourceSkillId)))
      .all()
      .map((skill) => [skill.entryId, skill]),
  );
  return loadSkillCatalog().map((entry) => {
    const skill = installed.get(entry.id);
    // An entry without a revision never counts as moved. For an entry that is not installed this
    // can be true, which is why `updateAvailable` also asks for the skill. Any difference counts,
    // so a pin set back to an earlier commit is offered as an update too.
    const hasMoved = entry.sourceRevision !== undefined && skill?.revision !== entry.sourceRevision;
    return {
      ...entry,
      installed: skill !== undefined,
      installedSkillId: skill?.id ?? null,
      installedRevision: skill?.revision ?? null,
      updateAvailable: skill !== undefined && entry.tier === 'guidance' && hasMoved,
    };
  });
}

export interface InstalledSkill {
  skillId: string;
  /** The skill's scripts are left out. */
  guidanceOnly: boolean;
}

export async function installCatalogSkill(
  entryId: string,
  workspaceId: string,
): Promise<InstalledSkill & { alreadyInstalled: boolean; tier: SkillCatalogEntry['tier'] }> {
  const entry = findEntry(entryId);
  const { tier, hasScripts: guidanceOnly } = entry;
  const before = findInstalled(entryId, workspaceId);
  // Returns before the fetch, so a repeated install needs no network and leaves the row, edits
  // included, as it is.
  if (before) return { skillId: before.id, alreadyInstalled: true, guidanceOnly, tier };

  // `origin` holds the address and the revision; both go into the row with the text they belong
  // to.
  const { body, ...origin } = await resolveSkillBody(entry);
  // A second click may have installed it while the file was fetched.
  const meanwhile = findInstalled(entryId, workspaceId);
  if (meanwhile) return { skillId: meanwhile.id, alreadyInstalled: true, guidanceOnly, tier };
  const { id: skillId } = createSkillRow({
    workspaceId,
    name: entry.name,
    description: entry.description,
    category: entry.category,
    instructions: body,
    instructionsOriginal: body,
    source: entry.source,
    sourceSkillId: entry.id,
    ...origin,
  });
  log.info(`installed ${tier} skill ${entryId} -> ${skillId}`);
  return { skillId, alreadyInstalled: false, guidanceOnly, tier };
}

/** Brings an installed skill to what the catalog offers now. The owner's edits go only with `force`. */
export async function updateCatalogSkill(
  entryId: string,
  workspaceId: string,
  force: boolean,
): Promise<InstalledSkill> {
  const entry = findEntry(entryId);
  // Checked before the fetch so that a refusal costs no request, and again after it because this
  // answer may be out of date by then.
  assertReplaceable(findInstalled(entryId, workspaceId), force);
  const { body, ...origin } = await resolveSkillBody(entry);
  // The owner may have edited or deleted the skill while the file was fetched.
  const { id: skillId } = assertReplaceable(findInstalled(entryId, workspaceId), force);
  // The new text also becomes the new original, so later edits are measured against it. Storing
  // the new revision is what makes `updateAvailable` false again.
  getDb()
    .update(skills)
    .set({
      ...storedInstructions(body),
      ...origin,
      instructionsOriginal: body,
      description: entry.description,
      lastModified: timestamp(),
    })
    .where(eq(skills.id, skillId))
    .run();
  log.info(`updated ${entry.tier} skill ${entryId} -> ${skillId}`);
  return { skillId, guidanceOnly: entry.hasScripts };
}

/** Every skill that can be installed, and those that cannot. */
const loadSkillCatalog = (): SkillCatalogEntry[] =>
  z
    .array(SkillCatalogEntrySchema)
    .parse([...TAVRIN_NATIVE_SKILLS, ...TAVRIN_AUTHORED_GUIDANCE, ...bundledSkillCatalog()]);

/**
 * Builds and checks the whole catalog on each call, so a changed pin takes effect without a
 * restart.
 */
function findEntry(entryId: string): SkillCatalogEntry {
  const entry = loadSkillCatalog().find(({ id }) => id === entryId);
  if (entry) return entry;
  throw new ServiceError('NOT_FOUND', `Catalog entry ${entryId} not found`);
}

const findInstalled = (entryId: string, workspaceId: string): SkillRow | undefined =>
  getDb()
    .select()
    .from(skills)
    .where(and(eq(skills.workspaceId, workspaceId), eq(skills.sourceSkillId, entryId)))
    .get();

function assertReplaceable(skill: SkillRow | undefined, force: boolean): SkillRow {
  // Comes before `force` is looked at: forcing gives up edits but does not install what is
  // missing.
  if (!skill) throw new ServiceError('NOT_FOUND', 'This skill is not installed.');
  if (force || !isLocallyEdited(skill)) return skill;
  throw new ServiceError(
    'CONFLICT',
    'This skill has local edits. Updating will overwrite them — confirm to proceed.',
  );
}

/** Whether the text is no longer the one that was installed; its formatting does not count. */
export function isLocallyEdited(
  skill: Pick<SkillRow, 'instructions' | 'instructionsOriginal' | 'createdAt' | 'lastModified'>,
): boolean {
  // Without a first text there is nothing to compare, so any later change to the row counts as an
  // edit, even one that left the instructions alone.
  if (skill.instructionsOriginal === null) return skill.lastModified !== skill.createdAt;
  const text = (instructions: string) => projectSkillInstructions(instructions).trim();
  // The original is kept as it was delivered and is normalized here first. Both sides are then
  // reduced to text: 'Write **short** updates.' and 'Write short updates.' are equal, while one
  // changed word makes a local edit.
  return text(skill.instructions) !== text(normalizeSkillInstructions(skill.instructionsOriginal));
}
