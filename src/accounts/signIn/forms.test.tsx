/*
 * Drives the login, registration and reset hooks directly, without rendering the forms around
 * them. Each helper mounts one hook on fresh mocks and returns these together with a getter for
 * the hook's current result. The tests type through setField, run the actions inside act so that
 * state settles, and then compare the calls that the mocks received and the state that the hook
 * shows. Time is faked, so waits pass only when a test advances the clock.
 */
import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useForgotPasswordForm } from "./useForgotPasswordForm.ts";
import { useLoginForm } from "./useLoginForm.ts";
import { useRegisterForm } from "./useRegisterForm.ts";

/**
 * Gives back the key itself, so the tests need no catalog and the expected errors are keys such as
 * "auth:loginForm.errors.phoneInvalid".
 */
const translate = (key: string) => key;
/**
 * Leaves out the fallback key that the hooks pass as a second argument, so the message of a
 * rejected mock shows up unchanged.
 */
const extractError = (error: unknown) => (error as Error).message;

// The fake clock has to be in place before a hook mounts and starts its timers; the real one comes
// back after each test.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * A function rather than a shared object: every opened form gets mocks of its own, so call counts
 * do not carry over.
 */
const requests = () => ({
  login: vi.fn().mockResolvedValue(undefined),
  loginWithVerificationCode: vi.fn().mockResolvedValue(undefined),
  register: vi.fn().mockResolvedValue(undefined),
  sendVerificationCode: vi.fn().mockResolvedValue({}),
  forgotPassword: vi.fn().mockResolvedValue({}),
  resetPassword: vi.fn().mockResolvedValue(undefined),
  setError: vi.fn(),
  onSuccess: vi.fn(),
  onResetSuccess: vi.fn(),
});

/**
 * The options are spread last and can replace a mock. The api that is returned then still holds
 * the default one, so a test that passes its own function has to check that function.
 */
function openLogin(options: Partial<Parameters<typeof useLoginForm>[0]> = {}) {
  const api = requests();
  const { result } = renderHook(() =>
    useLoginForm({ ...api, error: null, translate, extractError, emailLoginEnabled: true, ...options }),
  );
  // A getter, because result.current is replaced on each render; a form that was read once would
  // show old values after the next act.
  return { api, form: () => result.current };
}
function openRegister(options: Partial<Parameters<typeof useRegisterForm>[0]> = {}) {
  const api = requests();
  const { result } = renderHook(() =>
    useRegisterForm({ ...api, error: null, translate, extractError, emailLoginEnabled: true, ...options }),
  );
  return { api, form: () => result.current };
}
function openReset() {
  const api = requests();
  const { result } = renderHook(() =>
    useForgotPasswordForm({ ...api, translate, extractError, emailLoginEnabled: true }),
  );
  return { api, form: () => result.current };
}

test("a code opens the account only with the key that it was asked for with", async () => {
  const { api, form } = openLogin({ initialMethod: "verification" });
  act(() => form().setField("username", " Lin@Example.com "));
  await act(() => form().sendCode());
  // The server mock answers with an empty object, so the key can only come from the form. It is
  // read from the request and must turn up again in the sign-in, next to the lower-cased address
  // and the code without its letter and space: "12a34 56" becomes "123456".
  const { challenge_key } = api.sendVerificationCode.mock.calls[0]![0];
  act(() => form().setField("verificationCode", "12a34 56"));
  await act(() => form().submit());
  expect(api.loginWithVerificationCode).toHaveBeenCalledWith({
    username: "lin@example.com",
    verification_code: "123456",
    remember_me: true,
    challenge_key,
  });
  expect(api.onSuccess).toHaveBeenCalled();

  // The code was asked for with the earlier address. With another one the submit stops at an error
  // on the code field, and the sign-in request stays at its one call.
  act(() => form().setField("username", "other@example.com"));
  await act(() => form().submit());
  expect(form().fieldErrors.verificationCode).toBe("auth:loginForm.errors.sendCodeFailed");
  expect(api.loginWithVerificationCode).toHaveBeenCalledTimes(1);
});

test("an address that is changed while its code is sent needs a code of its own, without a wait", async () => {
  // Holds the resolver of the pending request, so that the test decides when the server answers.
  let send = () => {};
  const sendVerificationCode = () => new Promise<void>((resolve) => (send = resolve));
  const { api, form } = openLogin({ initialMethod: "verification", sendVerificationCode });
  act(() => form().setField("username", "13800138000"));
  let sending = Promise.resolve();
  // The void keeps act synchronous: it returns while the request is still open, which leaves time
  // to change the address.
  act(() => void (sending = form().sendCode()));
  expect(form().codeSending).toBe(true);
  act(() => form().setField("username", "13800138001"));
  await act(async () => {
    send();
    await sending;
  });
  // The answer came after the number had changed, so it starts no countdown and shows no success.
  // The code typed next has nothing to go with, and no sign-in is sent.
  expect(form()).toMatchObject({ codeSending: false, countdown: 0, successMessage: "" });
  act(() => form().setField("verificationCode", "123456"));
  await act(() => form().submit());
  expect(api.loginWithVerificationCode).not.toHaveBeenCalled();
});

test("a failed sign-in keeps what was typed, and goes no further", async () => {
  const login = vi.fn().mockRejectedValue(new Error("wrong"));
  const { api, form } = openLogin({ login });
  act(() => form().setField("username", "13800138000"));
  act(() => form().setField("password", " secret "));
  await act(() => form().submit());
  // The spaces around the password are sent as typed, unlike those around an address.
  expect(login).toHaveBeenCalledWith({ username: "13800138000", password: " secret ", remember_me: true });
  expect(api.onSuccess).not.toHaveBeenCalled();
  expect(form()).toMatchObject({ username: "13800138000", password: " secret " });
});

// Each row holds whether e-mail login is on, the name typed and the first error expected. With
// e-mail on, the kind of mistake picks the text: "12800138000" looks like a mobile number but is
// not a valid one, "010-1234-5678" is neither kind. With it off, an empty name is refused while
// "l138-0013-8000-99" passes.
test.each([
  [true, "12800138000", "auth:loginForm.errors.phoneInvalid"],
  [true, "010-1234-5678", "auth:loginForm.errors.emailOrMainlandPhone"],
  [true, "lin@example", "auth:loginForm.errors.emailInvalid"],
  [true, " ", "auth:loginForm.errors.usernameRequiredEmailOrPhone"],
  [false, "", "auth:loginForm.errors.usernameRequired"],
  [false, "l138-0013-8000-99", ""],
])("with e-mail %s, %j gives %j", async (emailLoginEnabled, typed, error) => {
  const { form } = openLogin({ emailLoginEnabled });
  act(() => form().setField("username", typed));
  act(() => form().setField("password", "secret"));
  await act(() => form().submit());
  expect(form().firstFieldError).toBe(error);
});

test("after a code the wait counts down; a failed one costs no wait", async () => {
  const { form } = openRegister();
  act(() => form().setField("phone", "13800138000"));
  await act(() => form().sendCode());
  expect(form().countdown).toBe(60);
  // 59 of the 60 seconds leave 1. The next five run past the end, and the countdown has to stop at
  // 0 instead of going below it.
  act(() => vi.advanceTimersByTime(59_000));
  expect(form().countdown).toBe(1);
  act(() => vi.advanceTimersByTime(5_000));
  expect(form().countdown).toBe(0);

  // This message is one of the generic failures, so the form is expected to show its own text in
  // its place.
  const sendVerificationCode = vi.fn().mockRejectedValue(new Error("请求失败"));
  const failing = openRegister({ sendVerificationCode });
  act(() => failing.form().setField("phone", "13800138000"));
  await act(() => failing.form().sendCode());
  expect(failing.form()).toMatchObject({
    countdown: 0,
    firstFieldError: "auth:registerForm.errors.sendCodeFailed",
  });
});

// The server's message speaks of an address or a phone number at once. For a number the form puts
// a more exact text in its place; for an e-mail address the message stays as it came.
test.each([
  ["13800138000", "该邮箱/手机号已被注册", "auth:registerForm.errors.phoneAlreadyRegistered"],
  ["lin@example.com", "该邮箱/手机号已被注册", "该邮箱/手机号已被注册"],
])("an account that exists for %s is called by its name", async (typed, message, shown) => {
  const { form } = openRegister({ sendVerificationCode: vi.fn().mockRejectedValue(new Error(message)) });
  act(() => form().setField("phone", typed));
  await act(() => form().sendCode());
  expect(form().fieldErrors.verificationCode).toBe(shown);
});

test("registration says what is wrong in the order of its checks, and sends a sound form", async () => {
  const { api, form } = openRegister();
  await act(() => form().submit());
  expect(form().firstFieldError).toBe("auth:registerForm.errors.phoneRequiredEmailOrPhone");
  act(() => form().setField("phone", "Lin@Example.com"));
  act(() => form().setField("password", "abc defg1!"));
  // The space is reported as soon as it is typed, and it is also dropped: the password sent at the
  // end is "abcdefg1!", though it was never typed again.
  expect(form().fieldErrors.password).toBe("auth:registerForm.errors.passwordNoWhitespace");
  act(() => form().setField("confirmPassword", "abcdefg1"));
  act(() => form().setField("verificationCode", "12345a"));
  await act(() => form().submit());
  expect(form().fieldErrors).toMatchObject({
    password: "",
    confirmPassword: "auth:registerForm.errors.confirmPasswordMismatch",
    verificationCode: "auth:registerForm.errors.codeInvalid",
  });
  act(() => form().setField("confirmPassword", "abcdefg1!"));
  act(() => form().setField("verificationCode", " 123456 "));
  await act(() => form().submit());
  expect(api.register).toHaveBeenCalledWith({
    email: "lin@example.com",
    password: "abcdefg1!",
    verification_code: "123456",
  });
});

test("a lost password: one code, no second one during the wait, and a failure that loses nothing", async () => {
  const { api, form } = openReset();
  act(() => form().setField("username", "13800138000"));
  await act(() => form().submitRequest());
  expect(form().step).toBe("reset");
  act(() => vi.advanceTimersByTime(100));
  expect(form().successMessage).toBe("auth:forgotForm.success.codeSentEmailOrPhone");
  // Only 100 ms of the wait are over, so this call must not reach the server: forgotPassword stays
  // at one call.
  await act(() => form().resend());
  expect(api.forgotPassword).toHaveBeenCalledTimes(1);

  act(() => form().setField("newPassword", "abcdefg1!"));
  act(() => form().setField("confirmPassword", "abcdefg1!"));
  act(() => form().setField("verificationCode", "123456"));
  // Fails only once. The second submit goes through without anything being typed again, which
  // shows that the failure kept the step and the values.
  api.resetPassword.mockRejectedValueOnce(new Error("验证码错误"));
  await act(() => form().submitReset());
  expect(form()).toMatchObject({ step: "reset", generalError: "验证码错误", newPassword: "abcdefg1!" });
  expect(api.onResetSuccess).not.toHaveBeenCalled();
  await act(() => form().submitReset());
  expect(api.onResetSuccess).toHaveBeenCalled();
});
