/** What the window shows until the application stands. Its look is part of the page itself, in index.html. */
export function BootScreen({ failed = false }: { failed?: boolean }) {
  const texts = window.__norvaneBootTexts;
  return (
    <main className="boot-screen">
      {failed ? (
        <>
          <h1 role="alert">{texts?.failed}</h1>
          <button type="button" onClick={() => location.reload()}>
            {texts?.reload}
          </button>
        </>
      ) : (
        <>
          <div className="boot-spinner" />
          <h1 role="status">{texts?.starting}</h1>
        </>
      )}
    </main>
  );
}
