/*
 * Lets the owner choose a first use case and shows the form that belongs to it. A choice with a
 * pack gets its inputs or a button, all of which start work through the one `useHeroStarts` of
 * `HeroBody`; a choice without a pack moves on to the compose bar instead. The choice and the
 * typed texts are kept as unsent text under the shared prefix `home:setup:`, and are forgotten
 * together once the step is resolved.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { countOf } from '#shared/countOf.ts';
import { USE_CASES, type UseCase } from '#shared/onboarding/index.ts';
import { MAX_TICKERS, parseTickerList } from '#shared/packs/tickerList.ts';
import { forgetUnsentFields, useUnsentText } from '#renderer/shell/unsentWork.ts';
import { focusCompose, useComposeText } from '../compose/ComposeBar.tsx';
import { Chip, Choices, SaveRow, type SetupBodyProps } from './setupParts.tsx';
import { useHeroStarts } from './useHeroStarts.tsx';

/**
 * The added entry has neither a pack nor an opening, which is what sends it to the compose bar
 * with an empty text.
 */
const CHOICES: readonly Pick<UseCase, 'id' | 'label' | 'pack' | 'opening'>[] = [
  ...USE_CASES,
  { id: 'custom', label: 'Something else' },
];

/** What a new owner wants done first. One press sets it up and starts it. */
export function HeroBody({ onResolved, exit }: SetupBodyProps) {
  const workspaceId = useActiveProjectId();
  // Whoever goes off to add a key finds all of it again.
  const [useCase, setUseCase] = useUnsentText('home:setup:use-case');
  const beginWish = useBeginWish();
  const isGuided = api.settings.getGuidedFirstRunEnabled.useQuery().data;
  const setsUpInRoom = api.settings.getRoomSetupInterviewEnabled.useQuery({ workspaceId }).data;
  // Both settings decide which form appears, so no form for a pack is shown until both have
  // loaded. Otherwise an owner could start typing in a form that is then swapped for another.
  const isKnown = isGuided !== undefined && setsUpInRoom !== undefined;
  const starts = useHeroStarts({
    useCase,
    isGuided: isGuided === true,
    setsUpInRoom: setsUpInRoom === true,
    // The prefix must match the keys of every `useUnsentText` in these forms. A new field under
    // another prefix would keep its text after the step is done.
    onResolved() {
      forgetUnsentFields(workspaceId, 'home:setup:');
      onResolved();
    },
  });
  const shared = { starts, exit };
  const choice = CHOICES.find(({ id }) => id === useCase);
  // Also decides where `exit` stands: beside the chips while there is no form, and in the form's
  // save row otherwise, so that it appears once.
  const hasInputs = isKnown && choice?.pack !== undefined;

  // The order of the checks matters. A choice without a pack needs no settings and gets its note
  // at once; no choice, or settings still loading, gives nothing. What passes the three named use
  // cases falls through to `Books`, so a new use case with a pack needs its own line above that.
  function inputs() {
    if (choice && !choice.pack) return <Note text="Say it below, as you would to a colleague." />;
    if (!hasInputs) return null;
    if (useCase === 'rfp')
      return setsUpInRoom ? <RfpRoom {...shared} /> : <RfpInputs {...shared} isGuided={isGuided} />;
    if (useCase === 'inbox') return <Inbox {...shared} setsUpInRoom={setsUpInRoom} />;
    if (useCase === 'stocks') return <Stocks {...shared} />;
    return <Books {...shared} />;
  }

  return (
    <>
      <Choices label="What Tavrin does first" labelHidden>
        {CHOICES.map(({ id, label, pack, opening }) => (
          <Chip
            key={id}
            on={id === useCase}
            disabled={starts.isBusy}
            onClick={() => {
              setUseCase(id);
              if (!pack) beginWish(opening);
              if (opening) starts.keepPriority(id);
            }}
          >
            {label}
          </Chip>
        ))}
        {!hasInputs && exit}
      </Choices>
      {inputs()}
      {starts.dialog}
    </>
  );
}

/**
 * Lets a text that a chip put in the bar be told from one that the owner wrote. The match is
 * exact, so an opening with a single character changed counts as the owner's own.
 */
const OPENINGS = new Set(USE_CASES.map(({ opening }) => opening));

/** For what no program does, the owner goes on in the bar below, where all work begins. */
function useBeginWish(): (opening?: string) => void {
  const [, setText] = useComposeText();
  // The default turns a missing opening into an empty text. Going from a choice with an opening to
  // "Something else" therefore clears the untouched opening from the bar.
  return (opening = '') => {
    // The owner's own words stay.
    setText((text) => (text.trim() === '' || OPENINGS.has(text) ? opening : text));
    // Focus moves in the next animation frame, after the click has been handled to its end.
    requestAnimationFrame(focusCompose);
  };
}

/**
 * `starts` is handed down, not created in each form, so a start made from one form also disables
 * the chips through the same `isBusy`.
 */
interface InputsProps extends Pick<SetupBodyProps, 'exit'> {
  starts: ReturnType<typeof useHeroStarts>;
}

const Note = ({ text }: { text: string }) => <p className="text-ui text-ink-2">{text}</p>;

const RfpRoom = ({ starts, exit }: InputsProps) => (
  <>
    <Note text="The RFP room asks what you sell and where you deliver, then searches the public bids that fit." />
    <SaveRow
      label="Open the RFP room"
      isReady
      isSaving={starts.isBusy}
      onSave={starts.openRfpRoom}
      exit={exit}
    />
  </>
);

const Books = ({ starts, exit }: InputsProps) => (
  <>
    <Note text="The QuickBooks room answers from your books and logs an expense once you approve it." />
    <SaveRow
      label="Open the QuickBooks room"
      isReady
      isSaving={starts.isBusy}
      onSave={starts.openBooksRoom}
      exit={exit}
    />
  </>
);

const MARKETS = [
  { id: 'federal-rfp', label: 'Federal' },
  { id: 'sled-rfp', label: 'State and local' },
];

function RfpInputs({ starts, exit, isGuided }: InputsProps & { isGuided: boolean }) {
  const [sentence, setSentence] = useUnsentText('home:setup:sells');
  const [neverBid, setNeverBid] = useUnsentText('home:setup:never-bid');
  // Both markets are on at first. In a guided run the chips are hidden, so both stay on and the
  // check for at least one market below holds. Unlike the two texts, this choice is not kept as
  // unsent text.
  const [markets, setMarkets] = useState(MARKETS.map(({ id }) => id));
  // The complaint waits until the field has been left once, and from then on follows each
  // keystroke. An empty field shows none, though "Find bids" stays disabled for it.
  const [hasLeft, setHasLeft] = useState(false);
  const issue = productSentenceIssue(sentence);
  return (
    <>
      <Field label="What do you sell, and who buys it?" error={hasLeft && sentence.trim() && issue}>
        <TextArea
          rows={2}
          value={sentence}
          placeholder="We make wayfinding signs for hospitals and city buildings"
          onBlur={() => setHasLeft(true)}
          onChange={({ target }) => setSentence(target.value)}
        />
      </Field>
      <Field
        label="What looks similar, but you would never bid on?"
        hint="Leave it empty if nothing comes to mind."
      >
        <Input value={neverBid} onChange={({ target }) => setNeverBid(target.value)} />
      </Field>
      {!isGuided && (
        <Choices label="Where to look">
          {MARKETS.map(({ id, label }) => (
            <Chip
              key={id}
              on={markets.includes(id)}
              onClick={() =>
                setMarkets(markets.includes(id) ? markets.filter((one) => one !== id) : [...markets, id])
              }
            >
              {label}
            </Chip>
          ))}
        </Choices>
      )}
      <SaveRow
        label="Find bids"
        isReady={!issue && markets.length > 0}
        isSaving={starts.isBusy}
        onSave={() => starts.startRfp({ sentence, markets, neverBid })}
        exit={exit}
      />
    </>
  );
}

/**
 * The label has three cases, with the room setting ahead of `hasGmail`, but each of them calls the
 * same `startInbox`.
 */
const Inbox = ({ starts, exit, setsUpInRoom }: InputsProps & { setsUpInRoom: boolean }) => (
  <>
    <Note
      text={
        setsUpInRoom
          ? 'You connect your mail in the Inbox room. It drafts replies to what needs you, and nothing sends until you approve it.'
          : 'Tavrin reads your unread Gmail and drafts replies to what needs you. Nothing sends until you approve it.'
      }
    />
    <SaveRow
      label={setsUpInRoom ? 'Open the Inbox room' : starts.hasGmail ? 'Review my inbox' : 'Connect Gmail'}
      isReady
      isSaving={starts.isBusy}
      onSave={starts.startInbox}
      exit={exit}
    />
  </>
);

function Stocks({ starts, exit }: InputsProps) {
  const [typed, setTyped] = useUnsentText('home:setup:stocks');
  // Names become symbols when they are saved.
  const { overflow } = parseTickerList(typed);
  // Either false or the message, so it serves both as the field's error and as the bar to saving.
  // With an `overflow` of 2 the owner is told to leave out 2.
  const problem = overflow > 0 && `At most ${countOf(MAX_TICKERS, 'ticker')}: leave out ${overflow}.`;
  return (
    <>
      <Field label="Which stocks do you hold?" error={problem}>
        <Input value={typed} placeholder="Apple, MSFT" onChange={({ target }) => setTyped(target.value)} />
      </Field>
      <SaveRow
        label="Start the morning brief"
        isReady={typed.trim() !== '' && !problem}
        isSaving={starts.isBusy}
        onSave={() => starts.startStocks(typed)}
        exit={exit}
      />
    </>
  );
}

/** As much as the room's own set-up asks for. */
const PRODUCT_SENTENCE_MIN_CHARS = 15;

/** After one of these a sentence goes on. */
const DANGLING_LAST_WORDS = new Set(
  'a an the and or but nor of to for from with by in on at as into about our your their we that which who whose is are sell sells offer offers provide provides make makes'.split(
    ' ',
  ),
);

/** What is missing in the sentence by which bids are searched. */
export function productSentenceIssue(text: string): string | undefined {
  // Spaces at the ends don't count towards the length: "We sell signs" has 13 characters and is
  // too short, while "We sell signs to" has 16 and goes on to the check of its last word.
  const sentence = text.trim();
  if (sentence.length < PRODUCT_SENTENCE_MIN_CHARS)
    return 'Tell Tavrin a little more: what you sell and who buys it.';
  // Only runs of a–z and digits count as words, so "We sell signs to..." still ends in "to" and is
  // held to be unfinished. A text without any such run gives an empty word, which is not in the
  // set, and passes.
  const lastWord =
    sentence
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.at(-1) ?? '';
  return DANGLING_LAST_WORDS.has(lastWord)
    ? 'Finish the sentence: say what you sell and who buys it.'
    : undefined;
}
