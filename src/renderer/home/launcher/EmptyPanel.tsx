import { PanelMore } from '../widgets/listPieces.tsx';

interface EmptyPanelProps {
  title: string;
  text: string;
  action: string;
  onAction: () => void;
}

/** What a list will hold, and where its contents come from. */
export const EmptyPanel = ({ title, text, action, onAction }: EmptyPanelProps) => (
  <div className="py-4 text-ui">
    <h3 className="font-medium">{title}</h3>
    <p className="text-ink-2">{text}</p>
    <PanelMore label={action} onClick={onAction} />
  </div>
);
