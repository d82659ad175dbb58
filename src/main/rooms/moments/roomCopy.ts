/*
 * Gives each room the words with which it speaks about itself and its results. General defaults
 * are laid down first, the entries declared for a program replace them one by one, and a shorter
 * introduction may replace the declared one last. Some fields are more than wording: they decide
 * whether progress and rejected records are told, and whether an empty scan is mentioned at all.
 */
import {
  INBOX_PROGRAM_ID,
  RFP_PROGRAM_ID,
  servedWithOneFace,
  type ProgramDefinition,
} from '#shared/rooms/index.ts';

/** The words of a room. */
export interface RoomCopy {
  /** The name that it speaks as. */
  voice: string;
  intro: string;
  /** What it calls its results. */
  searchNoun: string;
  /** One of them. */
  searchUnit: string;
  seeAllLabel: string;
  inviteQuestions: readonly string[];
  /** Where its scans stage their records. Without one there is no progress to tell. */
  stagedCollection?: string;
  /**
   * By source id. A source without a label is shown by its id.
   */
  sourceLabels?: Readonly<Record<string, string>>;
  /** A scan that a trigger started and that found nothing says nothing. */
  silentScheduledEmpty?: boolean;
  /**
   * Told as the bar beside a count of rejected records, and left out where there are none.
   */
  scoreBar?: number;
}

/**
 * An entry needs only what differs from the defaults. The mail room, for instance, declares no
 * seeAllLabel and so keeps "See recent work".
 */
const ROOM_COPY = new Map<string, Partial<RoomCopy> & { oneFaceIntro?: string }>([
  [
    RFP_PROGRAM_ID,
    {
      intro:
        "Hi — I'm Tamsin. I sweep the sources for bids that fit you, Odile brings you the ones that need a yes or a no, and Emrys drafts the proposal when you say go.",
      oneFaceIntro:
        "Hi — I'm Tamsin. I sweep the sources for bids that fit you, tell you which are worth your time, and draft the proposal when you say go.",
      searchNoun: 'opportunities',
      searchUnit: 'opportunity',
      seeAllLabel: 'See all opportunities',
      inviteQuestions: ['How do you decide what fits us?', 'What should I tell you about our past work?'],
      stagedCollection: 'opportunities',
      scoreBar: 70,
    },
  ],
  [
    INBOX_PROGRAM_ID,
    {
      intro:
        "Hi — I'm Ivo. I read your new mail, bring you the few messages that need you with a draft, and sum up the rest. Nothing is sent until you send it.",
      searchNoun: 'emails for you',
      searchUnit: 'email for you',
      inviteQuestions: ['How do you decide what needs me?', 'Can I tell you whose mail always matters?'],
      silentScheduledEmpty: true,
    },
  ],
]);

export function roomCopyFor(program: ProgramDefinition): RoomCopy {
  const voice = program.personas[0]?.name ?? 'Assistant';
  // oneFaceIntro is taken out here, so that it does not end up in the returned copy.
  const { oneFaceIntro, ...declared } = ROOM_COPY.get(program.id) ?? {};
  // The order of the spreads matters, since a later one wins. A program without an entry gets the
  // defaults under the name of its first persona.
  return {
    voice,
    intro: `Hi — I'm ${voice}. Tell me what you need here and I'll get to work. Anything you want me to always do, just say it; I'll keep it as a standing rule.`,
    searchNoun: 'findings',
    searchUnit: 'finding',
    seeAllLabel: 'See recent work',
    inviteQuestions: ['What are you set up to do?', 'What should I tell you about us?'],
    ...declared,
    ...(oneFaceIntro && servedWithOneFace(program) && { intro: oneFaceIntro }),
  };
}
