import { MissingKeyNotice } from '../keys/MissingKeyNotice.tsx';
import { ChatLaunchpad } from '../launchpad/ChatLaunchpad.tsx';

interface EmptyThreadProps {
  greeting?: string;
  hasLaunchpad?: boolean;
  lacksModel: boolean;
  onPromptClick: (text: string) => void;
  onOpenSettings: () => void;
  onNavigate: (path: string) => void;
}

/** A conversation that has not begun. */
export function EmptyThread({
  greeting = 'What should get done?',
  hasLaunchpad = true,
  lacksModel,
  onPromptClick,
  onOpenSettings,
  onNavigate,
}: EmptyThreadProps) {
  return (
    <div className="m-auto w-full max-w-[44rem] space-y-6 px-6 py-10">
      <header className="text-center">
        <h2 className="text-page">{greeting}</h2>
        <p className="mt-1 text-ui text-ink-2">Ask a question, or say what should get done.</p>
      </header>
      {lacksModel && <MissingKeyNotice onOpenSettings={onOpenSettings} />}
      {hasLaunchpad && <ChatLaunchpad onPromptClick={onPromptClick} onNavigate={onNavigate} />}
    </div>
  );
}
