/*
 * Lets a run take up tools that it does not have yet, by purpose or by name. A purpose goes
 * through the search, whose clear matches join the names given; weaker matches are only suggested.
 * Taking up happens in two passes: the first shows what is at hand already, the second adds what
 * is wanted, and the difference is reported as activated. Rooms and services that could be
 * connected are added to the answer as other ways to get the work done.
 */
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import { listRoomOffers } from '#main/rooms/directory/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { findTools, FITS, ranked } from './findTools.ts';

const MOST_NAMED = 3;

export const activateTools = defineTool({
  name: 'activate_tools',
  description:
    'Get tools that are not in your list: of connected services and of Tavrin itself. Say what you want to do, or name them. They can be called from your next answer on. For something that is to be looked after from now on, such as mail, bids or prices, it also names the rooms that do that.',
  input: z.object({
    purpose: z.string().optional().describe('What for, such as "move a file" or "query a table"'),
    tools: z.array(z.string()).optional().describe('Names, where you know them'),
  }),
  sideEffects: 'none',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async run({ purpose = '', tools = [] }, context) {
    // A purpose of blanks counts as none, so it is refused unless tools are named.
    if (!purpose.trim() && tools.length === 0) {
      return { error: 'Say under "purpose" what you want to do, or name the tools under "tools".' };
    }
    // Stays undefined when only names were given; the answer then has no services and no rooms.
    const found = purpose.trim() ? findTools(purpose, context) : undefined;
    const all = found ? [...found.builtIn, ...found.ofConnections] : [];
    const wanted = [...tools.map(bareToolName), ...all.filter(({ fits }) => fits).map(({ name }) => name)];
    const possible = all.filter(({ name }) => !wanted.includes(name));
    // What is on call is left out, so the rest is at hand already, belongs to a connection, or is
    // unknown.
    const elsewhere = [...wanted, ...possible.map(({ name }) => name)].filter(
      (name) => !context.onCall.some((tool) => tool.name === name),
    );
    const ofConnections = mcpBridge.resolveToolsByName(elsewhere, context.task.mode ?? 'action').tools;
    // Taking up nothing new tells what is there already.
    const atHand = context
      .takeUp([...elsewhere, ...ofConnections.map(({ name }) => name)], [])
      .map(({ name }) => name);
    const isWanted = (name: string) => wanted.includes(bareToolName(name));
    const there = atHand.filter(isWanted);
    // Built-in tools precede those of connections in this list, so they fill the three places
    // first.
    const mayFit = possible
      .filter(({ name }) => !atHand.some((other) => bareToolName(other) === name))
      .slice(0, MOST_NAMED);
    // Must follow the first takeUp, or new tools would pass for ones that were there before.
    // Weaker matches were resolved as well, so they are filtered out here.
    const ready = context.takeUp(
      wanted,
      ofConnections.filter(({ name }) => isWanted(name)),
    );
    const activated = ready.filter(({ name }) => !atHand.includes(name));
    const fresh = activated.map(({ name }) => bareToolName(name));
    if (fresh.length > 0) emitTraced(context, { type: 'tools_activated', tools: fresh });
    // Reports only names that the caller gave. Both sides are reduced to the bare name, so either
    // form of a name matches.
    const withheld = tools.filter(
      (name) => !ready.some((tool) => bareToolName(tool.name) === bareToolName(name)),
    );
    // A wanted tool that was there already counts as a success too.
    const fitting = activated.length + there.length > 0;
    // Words miss what is called otherwise. Who reads all the names does not.
    const others = new Set([...mayFit, ...(fitting ? [] : context.onCall)].map(({ name }) => name));
    // Lists with nothing in them are left out, except activated, which is there even when empty.
    return {
      activated: activated.map(({ name, description }) => ({ name, description })),
      ...(there.length > 0 && { in_your_list_already: there }),
      ...(others.size > 0 && { other_tools: [...others] }),
      ...(withheld.length > 0 && { not_available: withheld }),
      ...(found && found.couldBeConnected.length > 0 && { could_be_connected: found.couldBeConnected }),
      // "Email a reminder" shares no word with the service that holds the mail.
      ...(found && !fitting && { other_services: found.otherServices }),
      ...(found && !context.task.roomScope && roomsFor(purpose, context.workspaceId)),
      note: noteFor({
        fitting,
        isNew: activated.length > 0,
        canTakeUp: others.size > 0,
        canConnect: Boolean(found?.couldBeConnected.length),
      }),
    };
  },
});

/** All of them by name: "look after my mail" shares no word with the room that does it. */
function roomsFor(purpose: string, workspaceId: string) {
  const offers = listRoomOffers(workspaceId);
  if (offers.length === 0) return {};
  // Two limits apply: ranked drops scores up to half the best, then FITS sets a floor. Of 0.9, 0.5
  // and 0.4, the first two stay; if 0.4 is the best, none does.
  const rooms = ranked(purpose, offers, ({ name, does }) => [name, does])
    .filter(({ score }) => score >= FITS)
    .slice(0, MOST_NAMED)
    .map(({ item }) => item);
  // Also holds rooms that fit but came after the first three.
  const others = offers.filter((offer) => !rooms.includes(offer)).map(({ name }) => name);
  return {
    ...(rooms.length > 0 && { rooms }),
    ...(others.length > 0 && { other_rooms: others }),
    rooms_note:
      'A room looks after its matter for good. If one fits what the owner wants, they open it under Rooms; for anything else they describe a room of their own there, with "New room".',
  };
}

interface Outcome {
  /** Some tool clearly does what was asked. */
  fitting: boolean;
  /**
   * Implies fitting, since a tool that was just activated is one that was wanted.
   */
  isNew: boolean;
  canTakeUp: boolean;
  canConnect: boolean;
}

/** Only what was found is sure. That nothing was found says nothing about what can be done. */
function noteFor({ fitting, isNew, canTakeUp, canConnect }: Outcome): string {
  // Used only when something fits; otherwise the note says that the words found nothing.
  const known = isNew ? 'These tools are in your list now.' : 'You have these tools already.';
  return [
    fitting ? `${known} Call them directly.` : 'No tool was found by these words.',
    ...(canTakeUp ? ['If one of "other_tools" does it, give its name under "tools".'] : []),
    ...(canConnect && !isNew
      ? ['If nothing here does it, the owner can connect a service under Settings > Connections.']
      : []),
  ].join(' ');
}
