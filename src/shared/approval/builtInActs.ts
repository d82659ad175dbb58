/*
 * Holds the words for the app's own tools, keyed by tool name: the question, what approving does,
 * the button, and which arguments are told or left out. An entry is a plain object where its
 * sentences are fixed or only the title needs the call. It is a function where more than the title
 * depends on the arguments, or where the facts are built from them. Options such as labels, words,
 * without and at bear the same names as those of factsOf. An argument that the title already names
 * is mostly listed under without, so that it is not told twice.
 */
import { hostOfUrl } from '../webHosts.ts';
import { listOf, STAYS, tell, type CallToTell, type KnownAct, type KnownActs } from './knownAct.ts';
import { outputAct } from './outputActs.ts';

/**
 * Shared by fetch_web and fetch_linked_content. The title shows only the host, so the full address
 * is labelled as a fact of its own: its path and query go to the website as well. Without a
 * readable host the question ends in "this website".
 */
const openPage: KnownAct = {
  title: ({ quote }) => `Open a page on ${hostOfUrl(quote('url') ?? '') ?? 'this website'}?`,
  does: 'Reads the page at this address. The website sees the whole address, with all that stands in it.',
  confirm: 'Open page',
  labels: { url: 'Address' },
};

/**
 * The fallback has to read on from the words before it, as it gets no quotation marks. With the
 * default, an unknown playbookId gives "Start the workflow that your agent has chosen?", while a
 * known one gives its name in quotes.
 */
const called = (name: string | undefined, otherwise = 'that your agent has chosen') =>
  name === undefined ? otherwise : `“${name}”`;

/** A question about something that the arguments name only by an id. */
const about =
  (question: string, field: string) =>
  ({ name }: CallToTell) =>
    `${question} ${called(name(field))}?`;

/** Of Tavrin's own tools. For those that are not here, what `shared/tools` says of them is enough. */
export const builtInActs: KnownActs = {
  run_playbook: {
    title: about('Start the workflow', 'playbookId'),
    does: 'It begins right away and works by itself. Where a step needs your approval, it asks you again.',
    confirm: 'Start workflow',
    at: ['inputs'],
  },
  update_playbook: {
    title: about('Change the workflow', 'id'),
    does: 'It works so from its next run on, also when nobody is there.',
    confirm: 'Change workflow',
    labels: { trigger: 'When it runs', savesDocument: 'Saves documents' },
    without: ['id'],
  },
  build_playbook: {
    title: 'Test every step of this workflow?',
    does: 'Tries each step and shows you what came of it. Nothing is sent or changed outside Tavrin. The test costs what its models cost.',
    confirm: 'Test workflow',
  },
  build_step: {
    title: 'Test this step again?',
    does: 'Tries it and shows you what came of it. Nothing is sent or changed outside Tavrin. The test costs what its model costs.',
    confirm: 'Test step',
  },
  // The title counts the ids, which is why messageIds is left out below. One id gives "Hand 1
  // email", three give "Hand 3 emails", and an empty list gives "Hand 0 emails". Anything but a
  // list becomes "these emails". The count is the plain length, so an id that stands there twice
  // counts twice.
  book_receipts: ({ args }) => ({
    title: `Hand ${Array.isArray(args.messageIds) ? `${args.messageIds.length} ${args.messageIds.length === 1 ? 'email' : 'emails'}` : 'these emails'} to the room for receipts?`,
    does: 'The room reads them and prepares each purchase. Nothing reaches your books before you approve it. If there is no such room yet, it is made, with an address that takes in receipts.',
    confirm: 'Hand them over',
    labels: { ownerSaid: 'You said' },
    without: ['messageIds'],
  }),
  update_agent: {
    title: about('Change the agent', 'id'),
    does: 'It counts from now on, in other chats and runs too.',
    confirm: 'Change agent',
    without: ['id'],
  },
  update_todo: {
    title: about('Change the to-do', 'id'),
    does: `Changes it on your list. ${STAYS}`,
    confirm: 'Change to-do',
    without: ['id'],
  },
  answer_job: {
    title: 'Give this answer to the job that has asked?',
    does: 'The job goes on with it. What it writes to others comes to Home for your approval.',
    confirm: 'Give answer',
    without: ['id'],
    words: 'answer',
  },
  save_learning: {
    title: 'Remember this for later work?',
    does: 'Your agents are told of it from now on, in other chats and runs too. You can remove it under Memory.',
    confirm: 'Remember',
    words: 'statement',
  },
  // A function because the consequence depends on the target: a context file keeps no earlier
  // version, so the promise that the old text is found under Versions must not appear for it. The
  // document's id stands inside patch, hence the two steps given to name.
  edit: ({ args, name, quote }) => ({
    title: `Change ${called(name('patch', 'artifactId'), 'this document')}?`,
    does:
      args.target === 'context_file'
        ? 'Your agents read the changed text from then on. No earlier version is kept.'
        : `You find it as it was under Versions. ${STAYS}`,
    confirm: 'Accept changes',
    // Each change is told with the document itself at hand.
    without: ['target', 'patch'],
    // The whole patch is left out above, so its new name and its reason have to be told here.
    tells: () => [...tell('New name', quote('patch', 'newName')), ...tell('Why', quote('patch', 'summary'))],
  }),
  // Here artifactId stands at the top of the arguments and not inside a patch as for edit. The
  // operations are left out as a raw argument and come back below, one fact for each.
  patch_document: ({ args, name }) => ({
    title: `Change ${called(name('artifactId'), 'this Word file')}?`,
    does: `You find it as it was under Versions. ${STAYS}`,
    confirm: 'Accept changes',
    without: ['artifactId', 'ops'],
    // The position in the list becomes part of the path, so the list must keep the order and
    // places of args.ops, or an edit would land in another operation. For a second operation that
    // replaces "May" with "June", the fact is "Change text" with the path ops, 1, replacement and
    // "May" as what stood before. A missing or empty replacement is told as "Remove text".
    tells: () =>
      listOf(args.ops).map(({ find, replacement }, place) => ({
        label: replacement ? 'Change text' : 'Remove text',
        path: ['ops', place, 'replacement'],
        before: String(find),
      })),
  }),
  output: outputAct,
  fetch_web: openPage,
  fetch_linked_content: openPage,
  save_file: {
    // The file name is in the question and so leaves the facts. The content is marked as code, so
    // that it counts as a file and not as words written to somebody.
    title: ({ quote }) => `Save the file “${quote('filename') ?? 'Untitled'}”?`,
    does: `Adds it to your documents. ${STAYS}`,
    confirm: 'Save file',
    without: ['filename'],
    words: 'content',
    isCode: true,
  },
  import_dataset: {
    title: ({ quote }) => `Keep the table “${quote('name') ?? 'Untitled'}”?`,
    does: `Stores it, so that questions about it can be answered. ${STAYS}`,
    confirm: 'Keep table',
    without: ['name'],
  },
  promote_dataset: {
    title: about('Keep the table', 'datasetId'),
    does: `Other work can use it too from now on. ${STAYS}`,
    confirm: 'Keep table',
    without: ['datasetId'],
  },
  mark_seen: {
    title: 'Note these items as dealt with?',
    does: `Later runs leave them out. ${STAYS}`,
    confirm: 'Note them',
  },
  emit_pack_record: {
    // Besides the title, which the question quotes, packId and recordType are kept off the card.
    // Other arguments are not excluded here.
    title: ({ quote }) => `Show “${quote('title') ?? 'this result'}” on Home?`,
    does: `Adds a card, which stays until you put it away. ${STAYS}`,
    confirm: 'Show card',
    without: ['title', 'packId', 'recordType'],
  },
  summarize_output: {
    title: 'Keep this summary of the work?',
    does: `It stands with the results, on Home and under Runs. ${STAYS}`,
    confirm: 'Keep summary',
  },
  remember_rule: {
    title: 'Make this a rule of the room?',
    does: `The room works by it from now on, until you take it out. ${STAYS}`,
    confirm: 'Add rule',
  },
  open_wall_tab: {
    title: 'Show this beside the room’s talk?',
    does: `Opens it in a tab of the room. ${STAYS}`,
    confirm: 'Show it',
  },
  propose_workflow_web_access: {
    title: ({ quote }) => `Ask for web access for “${quote('workflow') ?? 'this workflow'}”?`,
    does: 'Puts the question on a card for you. Nothing changes before you answer it.',
    confirm: 'Ask',
    without: ['workflow'],
  },
  record_room_answers: {
    title: 'Write your answers on this card?',
    does: `The room goes on with them. ${STAYS}`,
    confirm: 'Write them down',
    without: ['id', 'revision'],
  },
  leave_card_unchanged: {
    title: 'Leave this card as it is?',
    does: `Ends the work on it without a change. ${STAYS}`,
    confirm: 'Leave it',
  },
  stage_opportunities: {
    title: 'Collect the bids that were found?',
    does: `Keeps them for the next steps of this work. ${STAYS}`,
    confirm: 'Collect',
  },
};
