/*
 * Draws what a package holds as labelled groups of rows, for the person sharing it as well as the
 * one adding it. PackageContents splits a description by kind, turns entries into ContentsRow
 * elements and hands them to a ContentsGroup, which disappears when it gets none, so callers need
 * no emptiness checks of their own. The left-out items and the setup checklist are built from the
 * same two pieces. Nothing here fetches data: the types are derived from the router's answers, so
 * a changed answer shows up here as a type error.
 */
import type { inferRouterOutputs } from '@trpc/server';
import type { ReactNode } from 'react';
import type { AppRouter } from '#main/router/index.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { countOf } from '#shared/countOf.ts';
import { scheduleLine } from '#shared/workflowSchedule.ts';

export type PluginAnswers = inferRouterOutputs<AppRouter>['plugins'];
type Description = PluginAnswers['previewEntity']['description'];
type Readiness = PluginAnswers['importPackage']['readiness'];

/** A whole library of documents is counted. What can act is always listed in full. */
const MAX_NAMES = 12;

/**
 * With 15 names the first 12 are joined and " and 3 more" follows; with exactly 12 nothing is
 * added.
 */
const inShort = (names: string[]): string =>
  names.slice(0, MAX_NAMES).join(', ') +
  (names.length > MAX_NAMES ? ` and ${names.length - MAX_NAMES} more` : '');

/** Rows of one kind, with the kind in the margin. Draws nothing without rows. */
export function ContentsGroup({ kind, children }: { kind: string; children: ReactNode[] }) {
  // Callers pass a single expression that yields an array, so `children` is that array and its
  // length is the number of rows. An array holding only null would still draw the heading.
  if (children.length === 0) return null;
  return (
    <div className="grid grid-cols-[6.5rem_minmax(0,1fr)] border-t border-line py-2.5 text-ui first:border-t-0">
      <span className="kind pt-0.5">{kind}</span>
      <ul aria-label={kind} className="grid gap-2">
        {children}
      </ul>
    </div>
  );
}

interface ContentsRowProps {
  name: string;
  mark?: ReactNode;
  /**
   * Falsy entries are skipped, so callers can write `condition && text` in place.
   */
  lines?: (string | false | null | undefined)[];
  children?: ReactNode;
}

/**
 * Each line is its own React key, so repeats are dropped through a Set first, which keeps the
 * order of first appearance: ['a', false, 'a', 'b'] draws a, then b. Without `lines` the Set is
 * simply empty.
 */
export function ContentsRow({ name, mark, lines, children }: ContentsRowProps) {
  return (
    <li className="min-w-0 wrap-anywhere">
      <div className="flex items-start justify-between gap-2">
        <span className="font-medium">{name}</span>
        {mark}
      </div>
      {[...new Set(lines)].map(
        (line) =>
          line && (
            <p key={line} className="text-ink-2">
              {line}
            </p>
          ),
      )}
      {children}
    </li>
  );
}

/** What a package holds: for whoever is about to `share` it, or to `add` it. */
export function PackageContents({ description, side }: { description: Description; side: 'add' | 'share' }) {
  const { agents, workflows, skills, docs, customTools, connections, hooks, todoCount, leftOut } =
    description;
  const isAdding = side === 'add';
  // Folds a whole kind into one row titled with the shortened names, or gives an empty array so
  // that the group vanishes. The fixed key is enough because there is at most one such row.
  const summary = (names: string[], note?: string | false) =>
    names.length > 0 ? [<ContentsRow key="all" name={inShort(names)} lines={[note]} />] : [];
  // Workflows, agents, connections and tools get a row for each entry, while skills, knowledge,
  // automations and to-dos are condensed by `summary`. A connection shows its URL only when its
  // command is null or undefined.
  return (
    <>
      <ContentsGroup kind="Workflows">
        {workflows.map(({ slug, name, schedule, sources }) => (
          <ContentsRow
            key={slug}
            name={name}
            lines={[
              scheduleLine(schedule, side),
              sources.length > 0 && `Reads ${sources.map(({ label }) => label).join(', ')}`,
            ]}
          />
        ))}
      </ContentsGroup>
      <ContentsGroup kind="Agents">
        {agents.map(
          ({ slug, name, canDo, uses, hasEveryTool, hasEveryConnection, limits, instructions, noLimits }) => (
            <ContentsRow
              key={slug}
              name={name}
              mark={noLimits && <Pill tone="needs">Reaches outside, no limits set</Pill>}
              lines={[
                hasEveryTool && 'May use every tool: none are picked for it',
                canDo.length > 0 && `Can ${canDo.join(', ')}`,
                uses.length > 0 && `Uses ${uses.join(', ')}`,
                hasEveryConnection && 'May use every connection: no integrations are picked for it',
                ...limits,
                ...instructions,
              ]}
            />
          ),
        )}
      </ContentsGroup>
      <ContentsGroup kind="Connections">
        {connections.map(({ slug, name, command, url }) => (
          <ContentsRow
            key={slug}
            name={name}
            lines={[isAdding ? 'A new one stays off until you connect it' : 'Without its keys and sign-in']}
          >
            {(command ?? url) && <code className="font-mono text-small text-ink-2">{command ?? url}</code>}
          </ContentsRow>
        ))}
      </ContentsGroup>
      <ContentsGroup kind="Tools">
        {customTools.map(({ slug, name, code }) => (
          <ContentsRow key={slug} name={name}>
            <Disclosure label="Code">
              <pre className="font-mono text-small whitespace-pre-wrap">{code}</pre>
            </Disclosure>
          </ContentsRow>
        ))}
      </ContentsGroup>
      <ContentsGroup kind="Skills">{summary(skills.map(({ name }) => name))}</ContentsGroup>
      <ContentsGroup kind="Knowledge">{summary(docs.map(({ title }) => title))}</ContentsGroup>
      <ContentsGroup kind="Automations">
        {summary(hooks, isAdding && 'Off until you turn them on')}
      </ContentsGroup>
      <ContentsGroup kind="To-dos">
        {summary(todoCount > 0 ? [countOf(todoCount, 'to-do')] : [])}
      </ContentsGroup>
      <LeftOutItems leftOut={leftOut} />
    </>
  );
}

/**
 * Entries that share a name become one row with their reasons as its lines, which also keeps the
 * name unique as a key. Two entries for one name with different reasons give one row with two
 * lines; with equal reasons, ContentsRow leaves just one.
 */
export function LeftOutItems({ leftOut }: Pick<Description, 'leftOut'>) {
  return (
    <ContentsGroup kind="Left out">
      {[...Map.groupBy(leftOut, ({ name }) => name)].map(([name, entries]) => (
        <ContentsRow key={name} name={name} lines={entries.map(({ reason }) => reason)} />
      ))}
    </ContentsGroup>
  );
}

/** What a package needs of this workspace, and whether it is there. */
export function SetupChecklist({ items }: { items: Readiness }) {
  // A status other than 'ready' counts as still to set up. The key joins kind and label, so needs
  // of different kinds may carry the same label.
  return (
    <ContentsGroup kind="Needs">
      {items.map(({ kind, label, detail, status }) => (
        <ContentsRow
          key={`${kind}/${label}`}
          name={label}
          lines={[detail]}
          mark={status === 'ready' ? <Pill tone="done">Ready</Pill> : <Pill tone="needs">To set up</Pill>}
        />
      ))}
    </ContentsGroup>
  );
}
