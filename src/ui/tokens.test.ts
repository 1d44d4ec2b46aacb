import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const css = readFileSync(new URL('./tokens.css', import.meta.url), 'utf8');

/** The light and the dark colour of each design token of the form `light-dark(#light, #dark)`. */
const tokens = new Map(
  [...css.matchAll(/--([\w-]+): light-dark\((#\w{6}), (#\w{6})\)/g)].map(([, name, light, dark]) => [
    name!,
    { light: light!, dark: dark! },
  ]),
);

/** How bright a colour is, from 0 to 1: its relative luminance, as WCAG 2.2 defines it. */
function luminance(color: string): number {
  const [r, g, b] = [1, 3, 5].map((at) => {
    const share = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
}

function contrast(a: string, b: string): number {
  const [low, high] = [luminance(a), luminance(b)].sort((x, y) => x - y);
  return (high! + 0.05) / (low! + 0.05);
}

const plain = 'ground surface-1 surface-2 bubble-peer';
const readable: [texts: string, grounds: string, least: number][] = [
  ['text-1 text-2', `${plain} surface-3 control bubble-own`, 4.5],
  ['text-3 accent success warning danger', plain, 4.5],
  ['text-1', 'control-hover', 4.5],
  ['accent success warning', 'bubble-own', 4.5],
  ['on-accent', 'accent', 4.5],
  ['on-danger', 'danger', 4.5],
  // For icons and large text, a lower contrast is enough.
  ['text-3 accent danger', 'surface-3 control', 3],
];

test.each(['light', 'dark'] as const)('text colours have enough contrast in the %s theme', (theme) => {
  const faint = readable.flatMap(([texts, grounds, least]) =>
    texts.split(' ').flatMap((text) =>
      grounds.split(' ').flatMap((ground) => {
        const value = contrast(tokens.get(text)![theme], tokens.get(ground)![theme]);
        return value < least ? [`${text} on ${ground}: ${value.toFixed(2)}, wants ${least}`] : [];
      }),
    ),
  );
  expect(faint).toEqual([]);
});
