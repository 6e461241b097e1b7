// What a window knows alone, and what has to outlive its page: that may be ended and loaded anew at any moment. The web
// view holds it in the memory of another process until the program ends; nothing reaches the disk.

export function keepInSession(key: string, value: unknown): void {
  try {
    if (value === undefined) sessionStorage.removeItem(key);
    else sessionStorage.setItem(key, JSON.stringify(value));
  } catch {
    // It is full, and the page still has the value.
  }
}

/** Undefined for a missing key. */
export function keptInSession(key: string): unknown {
  try {
    return JSON.parse(sessionStorage.getItem(key) ?? '');
  } catch {
    return undefined;
  }
}
