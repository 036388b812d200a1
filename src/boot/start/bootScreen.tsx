/** What the window shows until the application stands. Its look is part of the page itself, in index.html. */
export function BootScreen({ failed = false }: { failed?: boolean }) {
  return (
    <main className="boot-screen">
      {failed ? (
        <>
          <h1 role="alert">Norvane启动失败，请重新加载。若仍失败，请查看启动日志。</h1>
          <button type="button" onClick={() => location.reload()}>
            重新加载
          </button>
        </>
      ) : (
        <>
          <div className="boot-spinner" />
          <h1 role="status">正在启动Norvane...</h1>
        </>
      )}
    </main>
  );
}
