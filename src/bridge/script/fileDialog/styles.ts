/** The look of the pages' own controls, from the same tokens. */
export const STYLES = `
:host { all: initial; color-scheme: inherit; }
* { box-sizing: border-box; }
dialog {
  position: fixed; inset: 0; margin: auto; padding: 0;
  width: min(760px, calc(100vw - 32px)); height: min(520px, calc(100vh - 32px));
  border: 1px solid hsl(var(--border)); border-radius: 12px;
  background: hsl(var(--surface)); color: hsl(var(--foreground));
  box-shadow: var(--shadow-floating); overflow: hidden; pointer-events: auto;
  font: 13px/20px var(--font-ui);
}
dialog::backdrop { background: hsl(var(--overlay)); }
@media (prefers-reduced-motion: no-preference) {
  dialog[open] { animation: appear 150ms var(--ease-out); }
  @keyframes appear { from { opacity: 0; translate: 0 8px; } }
}
form { display: grid; grid-template: auto 1fr auto / 176px 1fr; height: 100%; }

header {
  grid-column: 1 / -1; display: flex; align-items: center; gap: 8px;
  padding: 12px 12px 12px 16px; border-bottom: 1px solid hsl(var(--border));
}
h2 { flex: 0 0 152px; margin: 0; font-size: 15px; font-weight: 600; line-height: 22px; }

nav { padding: 8px; overflow: auto; background: hsl(var(--background)); border-right: 1px solid hsl(var(--border)); }
nav button { width: 100%; justify-content: flex-start; padding: 0 8px; }
nav button[aria-current] { background: hsl(var(--selected)); }
nav span { overflow: hidden; text-overflow: ellipsis; }

button, input, select { font: inherit; color: inherit; }
button {
  display: inline-flex; align-items: center; justify-content: center; gap: 8px; height: 28px; padding: 0 12px;
  border: 1px solid transparent; border-radius: 6px; background: none; white-space: nowrap;
}
button:hover { background: hsl(var(--hover)); }
button.icon { flex: none; width: 28px; padding: 0; color: hsl(var(--muted-foreground)); }
button.icon[aria-pressed="true"] { background: hsl(var(--selected)); color: hsl(var(--foreground)); }
button.secondary { border-color: hsl(var(--border-strong)); background: hsl(var(--control)); }
button.secondary:hover { background: hsl(var(--hover)); }
button.primary { background: var(--accent-fill); color: var(--primary-foreground); font-weight: 600; }
button.primary:hover { filter: brightness(0.94); }
button:disabled { opacity: 0.5; pointer-events: none; }
:focus-visible { outline: 2px solid var(--accent-mark); outline-offset: 1px; }
dialog:focus-visible { outline: none; }

input, select {
  height: 28px; min-width: 0; padding: 0 8px; border: 1px solid hsl(var(--border-strong)); border-radius: 6px;
  background-color: hsl(var(--control));
}
input { flex: 1; }
input:focus-visible, select:focus-visible { border-color: var(--accent-mark); outline-offset: -1px; }
select { max-width: 168px; }
option { background: hsl(var(--raised)); }
svg {
  flex: none; width: 16px; height: 16px; fill: none; stroke: currentColor; stroke-width: 1.3;
  stroke-linecap: round; stroke-linejoin: round;
}

main { display: flex; flex-direction: column; min-width: 0; min-height: 0; }
.new { display: flex; align-items: center; gap: 8px; padding: 8px 16px 0; }
.new svg { color: var(--accent-mark); }
.list { flex: 1; overflow: auto; padding: 8px; outline: none; user-select: none; }
.list:focus-visible .hint { color: var(--accent-legible); }
.row {
  display: grid; grid-template-columns: 16px 1fr 104px 72px; align-items: center; gap: 8px;
  height: 28px; padding: 0 8px; border-radius: 6px; content-visibility: auto; contain-intrinsic-height: 28px;
}
.row:not([aria-disabled="true"]):hover { background: hsl(var(--hover)); }
.row[aria-selected="true"] { background: hsl(var(--selected)); }
.list:focus-visible .row.active { box-shadow: inset 0 0 0 1.5px var(--accent-mark); }
.row svg { color: hsl(var(--muted-foreground)); }
.row span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.row .detail { color: hsl(var(--faint-foreground)); font-size: 12px; font-variant-numeric: tabular-nums; text-align: right; }
.row.off { opacity: 0.5; }
.hint { display: grid; place-content: center; height: 100%; margin: 0; color: hsl(var(--muted-foreground)); }

footer {
  grid-column: 1 / -1; display: flex; align-items: center; gap: 8px; min-height: 53px;
  padding: 12px 16px; border-top: 1px solid hsl(var(--border));
}
footer label { display: flex; flex: 1; align-items: center; gap: 8px; color: hsl(var(--muted-foreground)); }
footer label input { color: hsl(var(--foreground)); }
footer p { flex: 1; margin: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
footer p.target { color: hsl(var(--muted-foreground)); }
footer p.problem { color: hsl(var(--danger)); }

.question { width: min(440px, calc(100vw - 32px)); height: fit-content; }
.question h2 { padding: 16px 16px 0; }
.question p { margin: 8px 16px 0; color: hsl(var(--muted-foreground)); }
.question .path { color: hsl(var(--foreground)); overflow-wrap: anywhere; }
.question .programs { margin: 12px 16px 0; padding: 8px 12px; max-height: 200px; overflow: auto; white-space: pre-wrap;
  overflow-wrap: anywhere; border: 1px solid hsl(var(--border)); border-radius: 6px; font: 12px/18px var(--font-mono, monospace); }
.question footer { justify-content: flex-end; margin-top: 16px; }
[hidden] { display: none !important; }
`;
