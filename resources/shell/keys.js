// For pages that aren't the program's own, and frames with such pages: a key that whispers must do so there, too. Runs in
// the shell's own script world, which no page can see into. What somebody types stays there.
'use strict';
if (self !== top || location.protocol.startsWith('http')) {
  const tell = (detail) => webkit.messageHandlers.keys.postMessage(JSON.stringify(detail));
  const onKey = ({ isTrusted, type, key, code, repeat, ctrlKey, altKey, shiftKey, metaKey }) => {
    if (isTrusted && (key.length > 1 || ctrlKey || altKey || metaKey))
      tell({ type, key, code, repeat, ctrlKey, altKey, shiftKey, metaKey });
  };
  addEventListener('keydown', onKey, true);
  addEventListener('keyup', onKey, true);
  addEventListener('blur', () => tell({ type: 'blur' }));
}
