/** Parses a URL, or returns null if it is not valid. `URL.parse` does the same, but some supported browsers lack it. */
export function parseUrl(text: string, base?: string): URL | null {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}
