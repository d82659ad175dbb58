/** Spares who works by keyboard a long way of controls. It shows only while it has the focus. */
export const SkipButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <button
    type="button"
    onClick={onClick}
    className="sr-only z-40 rounded-2 bg-raised text-ui text-ink shadow-3 focus:not-sr-only focus:absolute focus:mt-2 focus:ml-2 focus:flex focus:h-8 focus:items-center focus:px-3"
  >
    {label}
  </button>
);
