import '#renderer/styles.css';
